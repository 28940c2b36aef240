/*
 * The engine's interface to its host: plain C, one client per process.
 *
 * Every function may be called from any thread and blocks until it has its result. Texts and records that the
 * host passes in are copied during the call; a null text counts as an empty one. A text handed to a callback is
 * valid only during that call. A callback must not wait for a thread that is inside one of these functions.
 */
#ifndef TELLUN_ENGINE_API_ENGINE_H
#define TELLUN_ENGINE_API_ENGINE_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* 0 any, 1 "TCP 17000", 2 "TCP 443", 3 "QUIC 443" */
typedef uint32_t ControlTransport;

/* Gets each new server socket before it connects, to keep it out of the tunnel; false when that failed. */
typedef bool (*ConnCallback)(int descriptor);

/* Engine events, one at a time and in order; `code` is an EngineEvent. */
typedef void (*Hook)(int code, char* message);

/* Log lines; `level` is -4 debug, 0 info, 4 warning or 8 error. */
typedef void (*Logger)(void* context, int level, char* message);

/* A domain that the DNS filter blocked, and the category mask that matched. */
typedef void (*BlockedCallback)(void* context, char* domain, uint64_t flags);

enum EngineEvent {
    EngineEventUnknown = 0,
    EngineEventRekeyProcessStarted = 1,
    EngineEventRekeyProcessFinished = 2,
    EngineEventRekeyInitiated = 3,
    EngineEventRekeySuccess = 4,
    EngineEventRekeyFailure = 5,           /* message: the reason */
    EngineEventNonetCheckSuccess = 6,
    EngineEventNonetCheckFailure = 7,      /* message: the reason */
    EngineEventNonetCheckError = 8,        /* message: the reason */
    EngineEventSelfhealingStarted = 9,
    EngineEventSelfhealingFinished = 10,
    EngineEventSelfhealingNeedReconnect = 11, /* message: the server address to use from now on */
    EngineEventSelfhealingFailure = 12,
    EngineEventSessionExpiredNeedReconnect = 13
};

/* What a reconnect may change. There, an empty text or a 0 keeps what is in force. */
typedef struct DynamicConnectionOptions {
    const char* username;
    const char* password;
    const char* server_hostname;           /* TLS name, Host header and target of self-healing */
    const char* server_address;            /* IPv4 address that the engine connects to */
    const char* selfhealing_api_address;
    const char* selfhealing_api_hostname;
    int selfhealing_api_port;
    int selfhealing_timeout;               /* seconds; below 1: as server_timeout */
    int selfhealing_check_interval;        /* seconds; 0: no periodic check */
    int server_timeout;                    /* seconds; below 1: 10 */
    ControlTransport transport;            /* the preferred one */
    bool enable_control_transport_fallback;
    int link_mtu;                          /* 0 or less: 1500 */
} DynamicConnectionOptions;

/* Why a client couldn't connect. */
enum EngineFailure {
    EngineFailureUnknown = 0,
    EngineFailureNoAnswer = 1,    /* the server is silent */
    EngineFailureUntrusted = 2,   /* the machine doesn't trust its TLS certificate */
    EngineFailureCredentials = 3, /* it refuses the username or the password */
    EngineFailureRefused = 4,     /* it refuses for another reason */
    EngineFailureNoNetwork = 5,   /* no network leads to it */
    EngineFailureForeignRoot = 6  /* TLS trusts it, the built-in root doesn't vouch for it */
};

enum { EngineMostWorkers = 64 };

typedef struct ConnectOptions {
    int tun_fd;                            /* stays the host's; the engine works on a duplicate */
    DynamicConnectionOptions dynamic_opts;
    ConnCallback server_conn_cb;
    Hook event_hook_cb;
    const char* tun_name;                  /* empty: "utun15" */
    int snd_rcv_worker_count;              /* 0 or less: 1; never more than EngineMostWorkers */
} ConnectOptions;

typedef struct VPNAddress {
    uint8_t sa_family;                     /* 2 IPv4, 30 IPv6, whatever the system's own numbers are */
    int8_t addr_mask;                      /* prefix length */
    union {
        uint8_t ipv4[4];
        uint8_t ipv6[16];
    };
} VPNAddress;

typedef struct ConnectResponse {
    VPNAddress internal;                   /* the client's address inside the tunnel */
    VPNAddress peer;                       /* the server's */
    int tun_mtu;
    int transport;                         /* the control transport in use */
} ConnectResponse;

typedef struct BlockedCallbackHolder {
    BlockedCallback fn;
    void* ctx;                             /* must live as long as the filter */
} BlockedCallbackHolder;

typedef struct DNSFilterOptions {
    const char* server_url;                /* empty: the deployment's */
    const char* server_name;               /* TLS name of the web-filter service */
    int cache_unused_entry_ttl;            /* seconds; 0: 3600 */
    uint32_t blocked_entry_ttl;            /* seconds; 0: 3600 */
    int server_timeout;                    /* seconds; 0: 5 */
    const char* credentials;               /* "user:password" */
    uint64_t categories;                   /* mask of what to block */
    BlockedCallbackHolder* blocked;        /* null: no reports */
} DNSFilterOptions;

typedef struct ResolveOptions {
    const char* address;                   /* "IP:port" of the upstream resolver */
    int timeout;                           /* seconds; 0: 5 */
} ResolveOptions;

typedef struct TransportList {
    int* transports;                       /* room for at least three */
    size_t count;                          /* set by the engine */
} TransportList;

/* Where log lines go from now on. Lines written before the first call are discarded, and so are most of those that
   come in masses. */
void VPNClientSetLogger(void* context, Logger function);

/* 1 connected, -2 a client is already running, -1 failed. When the server fails, this goes on with the one that the
   self-healing service names, if any, and reports that one as an event. */
int VPNClientConnect(ConnectOptions options, ConnectResponse* response);

/* Why the calling thread's last VPNClientConnect failed with -1: an EngineFailure. */
int VPNClientConnectFailure(void);

/* 2 reconnected with new routing data, 1 reconnected with the routing unchanged, -3 no client, -1 failed: the
 * client is then gone. */
int VPNClientReconnect(DynamicConnectionOptions options, bool full, ConnectResponse* response);

/* 1 stopped, -3 no client was running. */
int VPNClientDisconnect(void);

/* Whether anything answers through the tunnel: 1 yes, 2 no, 3 not connected, -3 no client, -1 can't tell. */
int IsNetworkAvailable(void);

/* Looks for the server address to use, and reports it as an event: 0 done, -2 failed, -3 no client. */
int CheckSelfhealing(bool force);

/* Fills `list` with the control transports that the server answers on. Always 0. */
int CheckTransportAvailability(ConnectOptions options, TransportList* list);

/* The largest packet that reaches `address` whole; -1 when none did. */
int DiscoverMTU(const char* address, int minimum, ConnCallback callback);

/* 0 enabled, 1 no client, 2 options refused, 3 the device refused. */
int VPNClientEnableDNSFilter(DNSFilterOptions* options);

/* 0 disabled, 1 no client, 3 the device failed. */
int VPNClientDisableDNSFilter(void);

/* Answers the DNS queries that arrive on a TUN descriptor, without a VPN: 0 started, 1 descriptor unusable, 2
 * options refused. */
int DNSTunOn(int descriptor, ResolveOptions* resolve, DNSFilterOptions* filter);

/* 0 stopped, 1 nothing was running. */
int DNSTunOff(void);

/* Asks the web-filter service once, as a filter with these options would: 0 it answers, 1 it doesn't, 2 it refuses the
 * credentials, 3 it can't prove who it is. */
int DNSFilterCheck(DNSFilterOptions* options);

/* For the filter that is on, in either way. 0 set, or no filter; 2 refused. */
int DNSFilterSetCredentials(const char* credentials);
void DNSFilterSetCategories(uint64_t mask);
void DNSFilterSetServerTimeout(int seconds);
void DNSFilterInvalidateCache(void);

#ifdef __cplusplus
}
#endif

#endif
