/*
 * Makes the provider once and checks that the services which the container hands out are joined to
 * each other. Two interfaces of one service have to lead to the same object, and the handlers'
 * delegates have to lead back to the manager. No tunnel is started here, so only the wiring is
 * tested.
 */
#include "NoHost.h"
#include "PacketTunnel_Tellun/TellunMessageHandler.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TellunTunnelProvider.h"
#include "PacketTunnel_Tellun/TellunWebContentBlockerManager.h"
#include "PacketTunnel_Tellun/TunnelIpRotatorEventsCounterListener.h"
#include "ScriptedEngine.h"
#include "VantoDI/DI.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(AssemblyTest, JoinsTheServicesOfTheTunnel) {
    static ScriptedEngine engine; // the services live as long as the process
    static NoHost host;
    static const auto provider = TellunTunnelProvider::make(host);
    const auto messageHandler = DI::resolve<TellunMessageHandler>();
    const auto manager = DI::resolve<TellunTunnelManager>();
    EXPECT_EQ(DI::resolve<TellunTunnelPauseHandling>(), manager);
    EXPECT_EQ(DI::resolve<TellunWebContentBlockerAdapterProtocol>(), DI::resolve<TellunVPNClient>());
    EXPECT_EQ(DI::resolve<TellunReconnectionHandler>()->delegate.lock(), manager);
    EXPECT_EQ(DI::resolve<TellunVPNEventHandler>()->delegate.lock(), manager);
    EXPECT_EQ(DI::resolve<TunnelPauseVpnManager>()->delegate.lock(), manager);
    // A tunnel that was never started isn't paused, so the answer is false.
    EXPECT_FALSE(DI::resolve<TellunWebContentBlockerManager>()->whilePaused([] {}));
    EXPECT_TRUE(DI::resolve<TunnelIpRotatorEventsCounterListener>());
    // The lists differ on purpose: the second resolve must still give the object of the first, not
    // one for each list.
    const std::vector<std::string> servers = {"10.8.0.1"}, others = {"10.8.0.2", "10.8.0.3"};
    EXPECT_EQ(DI::resolveWith<TunnelNoNetPinging>(servers), DI::resolveWith<TunnelNoNetPinging>(others));
}
