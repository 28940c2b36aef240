/*
 * Checks the container by itself and the global DI in front of it. Assemblies register factories
 * with a lifetime, and resolving runs a factory or returns an instance that the lifetime still
 * shares. The DI state is global to the process, so the tests that use it call DI::initialize()
 * first rather than rely on what another test left.
 */
#include "VantoDI/DI.h"

#include "platform/Task.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

struct Named {
    virtual ~Named() = default;
    virtual std::string name() const = 0;
};
struct Counted {
    virtual ~Counted() = default;
    int uses = 0;
};
struct Service : Counted, Named {
    std::string name() const override { return "service"; }
    // Weak, because a strong pointer to itself would keep the service alive for good.
    std::weak_ptr<Counted> self;
};
struct Text {
    std::string value;
};
struct Missing {};
struct Pair {
    std::shared_ptr<Text> first, second;
};

struct TestAssembly : Assembly {
    void assemble(Container& container) override {
        // One registration for three types, so all of them lead to one instance. The second
        // function runs after the service is made and resolves that same service, which must not
        // start another one.
        container.add<Service, Named, Counted>(
            Lifetime::container, [](Container&) { return std::make_shared<Service>(); },
            [](Container& container, Service& service) { service.self = container.resolve<Counted>(); });
        container.add<Text>(Lifetime::transient, [](Container& container) {
            return std::make_shared<Text>(Text{"for " + container.resolve<Named>()->name()});
        });
        // Text is registered twice, with and without an argument, and the two do not replace each
        // other.
        container.addWithArgument<Text, int>(Lifetime::container, [](Container&, int number) {
            return std::make_shared<Text>(Text{std::to_string(number)});
        });
    }
};

} // namespace

TEST(DITest, FindsServicesByEveryTypeTheyAreRegisteredFor) {
    DI::initialize({std::make_shared<TestAssembly>()});
    auto service = DI::resolve<Service>();
    EXPECT_EQ(DI::resolve<Named>().get(), service.get());
    EXPECT_EQ(DI::resolve<Counted>().get(), service.get());
    EXPECT_EQ(service->self.lock().get(), service.get());
    // Both pointers live until the comparison is done, so two objects cannot share an address by
    // chance.
    EXPECT_NE(DI::resolve<Text>(), DI::resolve<Text>());
    EXPECT_EQ(DI::resolve<Text>()->value, "for service");
    EXPECT_EQ((DI::resolveWith<Text>(7)->value), "7");
    // The argument counts only when the instance is made: 7 came first, so asking with 8 still
    // returns "7".
    EXPECT_EQ((DI::resolveWith<Text>(8)->value), "7");
    EXPECT_EQ(DI::resolveSafely<Missing>(), nullptr);
    EXPECT_DEATH(DI::resolve<Missing>(), "DI: cannot resolve .*Missing");
}

// A service's destructor may wait for another thread that resolves. If DI held a lock while
// letting former services go, that thread would be stuck until the 10 seconds are over.
TEST(DITest, AFormerServiceMayWaitForAThreadThatResolves) {
    // Static, because the member functions of a local struct cannot use the test's automatic
    // variables.
    static platform::Task<std::shared_ptr<Text>> thread;
    static int released = 0;
    struct Waiting {
        ~Waiting() {
            thread = {"resolves", [](const platform::Context&) { return DI::resolve<Text>(); }};
            // Adds 1 only if the thread got its Text in time, so `released` counts successful
            // waits and not mere destructions.
            released += thread.wait(platform::Context().withTimeout(std::chrono::seconds(10))).has_value();
        }
    };
    struct WaitingAssembly : TestAssembly {
        void assemble(Container& container) override {
            TestAssembly::assemble(container);
            container.add<Waiting>(Lifetime::container, [](Container&) { return std::make_shared<Waiting>(); });
        }
    } assembly;
    DI::initialize({std::make_shared<WaitingAssembly>()});
    // Makes the instance, which the container then keeps; without it there would be nothing to
    // release in the next step.
    DI::resolve<Waiting>();
    DI::applyAssembly(assembly);
    EXPECT_EQ(released, 1);
    DI::resolve<Waiting>();
    DI::initialize({std::make_shared<TestAssembly>()});
    EXPECT_EQ(released, 2);
}

// Two sharings are told apart: within one resolve, where Pair asks for Text twice, and with a
// later resolve while the pair is still held. Graph shares in the first case only, weak in both,
// transient in neither.
TEST(DITest, SharesAsLongAsItsLifetimeSays) {
    for (auto [lifetime, isSharedInside, isSharedWhileUsed] : {std::tuple(Lifetime::transient, false, false),
                                                               {Lifetime::graph, true, false},
                                                               {Lifetime::weak, true, true}}) {
        Container container;
        container.add<Text>(lifetime, [](Container&) { return std::make_shared<Text>(); });
        container.add<Pair>(Lifetime::transient, [](Container& container) {
            return std::make_shared<Pair>(Pair{container.resolve<Text>(), container.resolve<Text>()});
        });
        auto pair = container.resolve<Pair>();
        EXPECT_EQ(pair->first == pair->second, isSharedInside);
        EXPECT_EQ(container.resolve<Text>() == pair->first, isSharedWhileUsed);
        const std::weak_ptr released = pair->first;
        pair.reset();
        // None of these three lifetimes lets the container itself keep the object alive.
        EXPECT_TRUE(released.expired());
    }
}
