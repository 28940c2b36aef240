#pragma once
// The process's services: registered once by an assembly, made on first use, found by their type.
//
//     void TellunAssembly::assemble(Container& container) {
//         container.add<SystemClock, Clock>(Lifetime::container,
//                                           [](Container&) { return std::make_shared<SystemClock>(); });
//     }
//     DI::initialize({assembly});
//     auto clock = DI::resolve<Clock>();
//
// Thread-safe. Factories run under the locator's recursive lock and resolve what they need through the container
// that they are given. A service that can't be resolved ends the process: the assembly is wrong.

#include <any>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

namespace kestovane {

enum class Lifetime {
    container, // one instance for as long as the container lives
    transient, // a new one each time
    graph,     // one instance for all that is made in one call from outside
    weak,      // one instance for as long as somebody uses it
};

class Container {
public:
    /// Registers one service under the type `Service`, and under further types that it implements: resolving any
    /// of them gives the same instance. `made` runs on a new instance before anybody gets it; the instance can be
    /// resolved by then.
    template <class Service, class... Further, class Factory>
    void add(Lifetime lifetime, Factory factory, std::function<void(Container&, Service&)> made = {},
             const std::string& name = {}) {
        auto entry = std::make_shared<Entry>();
        entry->lifetime = lifetime;
        entry->observe = [](const std::any& instance) { return observer<Service>(instance); };
        entry->make = [factory = std::move(factory)](Container& container, const std::any&) -> std::any {
            return std::shared_ptr<Service>(factory(container));
        };
        if (made)
            entry->made = [made = std::move(made)](Container& container, const std::any& instance) {
                made(container, *std::any_cast<const std::shared_ptr<Service>&>(instance));
            };
        entries_[{typeid(Service), name}] = {entry, [](const std::any& instance) { return instance; }};
        ((entries_[{typeid(Further), name}] = {entry,
                                               [](const std::any& instance) -> std::any {
                                                   return std::shared_ptr<Further>(
                                                       std::any_cast<const std::shared_ptr<Service>&>(instance));
                                               }}),
         ...);
    }

    /// A service whose factory takes one argument. While an instance is shared, its first argument counts.
    template <class Service, class Argument, class Factory>
    void addWithArgument(Lifetime lifetime, Factory factory) {
        auto entry = std::make_shared<Entry>();
        entry->lifetime = lifetime;
        entry->observe = [](const std::any& instance) { return observer<Service>(instance); };
        entry->make = [factory = std::move(factory)](Container& container, const std::any& argument) -> std::any {
            return std::shared_ptr<Service>(factory(container, std::any_cast<const Argument&>(argument)));
        };
        entries_[{typeid(Service), typeid(Argument).name()}] = {entry,
                                                                [](const std::any& instance) { return instance; }};
    }

    /// Null when nothing is registered.
    template <class Service>
    std::shared_ptr<Service> resolveSafely(const std::string& name = {}, const std::any& argument = {}) {
        std::any instance = find({typeid(Service), name}, argument);
        return instance.has_value() ? std::any_cast<std::shared_ptr<Service>>(instance) : nullptr;
    }
    /// Ends the process when nothing is registered.
    template <class Service>
    std::shared_ptr<Service> resolve(const std::string& name = {}, const std::any& argument = {}) {
        auto service = resolveSafely<Service>(name, argument);
        if (!service) stop(typeid(Service));
        return service;
    }

    [[noreturn]] static void stop(const std::type_info& type);

private:
    /// Gives the instance back while it lives.
    using Observer = std::function<std::any()>;
    template <class Service>
    static Observer observer(const std::any& instance) {
        return [weak = std::weak_ptr(std::any_cast<const std::shared_ptr<Service>&>(instance))]() -> std::any {
            auto service = weak.lock();
            return service ? std::any(std::move(service)) : std::any();
        };
    }

    struct Entry {
        Lifetime lifetime;
        std::function<std::any(Container&, const std::any& argument)> make;
        std::function<void(Container&, const std::any& instance)> made;
        std::function<Observer(const std::any& instance)> observe;
        std::any instance;  // of the lifetime `container`, and of `graph` until its call ends
        Observer observed;  // of the lifetime `weak`
    };
    struct Registration {
        std::shared_ptr<Entry> entry;
        std::function<std::any(const std::any&)> as;
    };
    using Key = std::pair<std::type_index, std::string>;
    std::any find(const Key& key, const std::any& argument);

    std::map<Key, Registration> entries_;
    int depth_ = 0;                             // of the resolutions under way
    std::vector<std::shared_ptr<Entry>> graph_; // whose instances end with the outermost one
};

class Assembly {
public:
    virtual ~Assembly() = default;
    virtual void assemble(Container& container) = 0;
    /// Called once all assemblies that came together are in the container.
    virtual void loaded(Container&) {}
};

/// The process-wide container.
class DI {
public:
    /// Starts afresh with these assemblies, applied in their order. No service is made yet.
    static void initialize(const std::vector<std::shared_ptr<Assembly>>& assemblies);
    /// Adds to what `initialize` made; does nothing before it.
    static void applyAssembly(Assembly& assembly);

    template <class Service>
    static std::shared_ptr<Service> resolve(const std::string& name = {}) {
        return use([&](Container& container) { return container.resolve<Service>(name); });
    }
    template <class Service>
    static std::shared_ptr<Service> resolveSafely() {
        return use([&](Container& container) { return container.resolveSafely<Service>(); });
    }
    template <class Service, class Argument>
    static std::shared_ptr<Service> resolveWith(const Argument& argument) {
        return use([&](Container& container) { return container.resolve<Service>(typeid(Argument).name(), argument); });
    }

private:
    template <class F>
    static auto use(const F& body) {
        std::shared_ptr<void> lock = take();
        return body(current());
    }
    static std::shared_ptr<void> take();
    static Container& current();
};

} // namespace kestovane
