#pragma once

#include "platform/Error.h"
#include "platform/Queue.h"

#include <memory>
#include <optional>
#include <string>

namespace kestovane {

/// The engine's DNS filter on its own, without a VPN. Status 0 is success.
class TellunNonVPNWCBAdapterProtocol {
public:
    virtual ~TellunNonVPNWCBAdapterProtocol() = default;
    virtual std::int32_t startWebContentBlocker(const std::string& defaultDNSResolverAddress, std::uint64_t categories,
                                                const std::string& credentials, const std::string& serverUrl,
                                                const std::optional<std::string>& serverName) = 0;
    virtual std::int32_t stopWebContentBlocker() = 0;
    virtual void updateCategories(std::uint64_t categories) = 0;
    virtual void invalidateWebContentBlockerCache() = 0;
    /// Asks the filter's service once, in the VPN as well. The error's text is for the user.
    virtual platform::Result<> checkService(const std::string& credentials, const std::string& serverUrl,
                                            const std::optional<std::string>& serverName) = 0;
};

/// Safe from any thread; engine calls run one at a time. One instance serves the process.
class TellunNonVPNWCBAdapter final : public TellunNonVPNWCBAdapterProtocol {
public:
    using WebsiteBlockedHandler = std::function<void(const std::string& domain, std::uint64_t categories)>;

    /// The handler runs on the main queue.
    explicit TellunNonVPNWCBAdapter(WebsiteBlockedHandler websiteBlockedHandler);
    ~TellunNonVPNWCBAdapter() override;

    std::int32_t startWebContentBlocker(const std::string& defaultDNSResolverAddress, std::uint64_t categories,
                                        const std::string& credentials, const std::string& serverUrl,
                                        const std::optional<std::string>& serverName) override;
    std::int32_t stopWebContentBlocker() override;
    void updateCategories(std::uint64_t categories) override;
    void invalidateWebContentBlockerCache() override;
    platform::Result<> checkService(const std::string& credentials, const std::string& serverUrl,
                                    const std::optional<std::string>& serverName) override;

private:
    std::shared_ptr<WebsiteBlockedHandler> websiteBlockedHandler_;
    platform::Queue queue_{"com.kestovane.tellun.nonvpn-wcb"};
};

} // namespace kestovane
