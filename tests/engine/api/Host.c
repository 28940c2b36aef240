/*
 * Fills the connect options that the tests share, using one address for both the server and the
 * self-healing API.
 */
#include "Host.h"

static bool keepOut(int descriptor) { return descriptor >= 0; }

ConnectOptions connectOptions(int tun, const char* address, int selfHealingPort) {
    /* Only the pointer to `address` is stored, so the text has to stay alive as long as the
       options are in use. */
    ConnectOptions options = {0};
    options.tun_fd = tun;
    options.tun_name = "tun0";
    options.server_conn_cb = keepOut;
    options.dynamic_opts.username = "user";
    options.dynamic_opts.password = "password";
    options.dynamic_opts.server_hostname = "vpn.tellun.example";
    options.dynamic_opts.server_address = address;
    options.dynamic_opts.selfhealing_api_address = address;
    options.dynamic_opts.selfhealing_api_hostname = "heal.tellun.example";
    options.dynamic_opts.selfhealing_api_port = selfHealingPort;
    options.dynamic_opts.server_timeout = 5;
    options.dynamic_opts.transport = 1;
    options.dynamic_opts.link_mtu = 1440;
    return options;
}
