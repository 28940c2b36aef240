#include "engine/vpn-client/selfhealing/Client.h"

#include "coding/Json.h"
#include "engine/certificates/PinnedRoot.h"
#include "engine/http-client/request_options/RequestOption.h"
#include "engine/vpn-models/Messages.h"

#include <fmt/format.h>

namespace engine::selfhealing {

using platform::fail;

Result<std::unique_ptr<Client>> Client::NewClient(const std::string& serviceHostname, const std::string& serviceAddress,
                                                  int port, int timeoutSeconds, SocketHook hook) {
    std::unique_ptr<Client> made(new Client);
    http_client::HTTPClient& client = made->client_;
    client.BaseURL = fmt::format("https://{}:{}", serviceAddress, port);
    client.ServerName = serviceHostname;
    client.Timeout = timeoutSeconds;
    client.PQSOnly = true;
    client.PQSRootCert = certificates::pinnedRootCertificate();
    if (auto constructed = client.Construct(); !constructed) return fail(constructed.error());
    client.SetSocketHook(std::move(hook));
    made->opts_ = {std::make_shared<http_client::RequestOption>(serviceHostname, true)};
    return made;
}

Result<std::string> Client::RequestNewTarget(const std::string& target, const Context& context) const {
    const std::string body = coding::toJson(vpn_models::SelfhealingRequest{target});
    auto response = client_.SendRequestWithContext(context, "POST", "/selfheal", {},
                                                   platform::Bytes(body.begin(), body.end()), opts_);
    if (!response) return fail(response.error());
    if (response->status != 200)
        return fail(fmt::format("unexpected response from selfhealing service: {}", response->status));
    auto answer = coding::fromJson<vpn_models::SelfhealingResponse>(platform::textOf(response->body));
    if (!answer) return fail(answer.error());
    if (answer->ips.empty()) return fail("hostname has no eligible IP addresses");
    return answer->ips.front();
}

} // namespace engine::selfhealing
