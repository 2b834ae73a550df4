// Proxy settings of the environment: requests to the agent server must never use a proxy, requests to the internet
// should use the user's.

import { proxyFor } from "#common/network/proxy.ts"

// An import would load all of Node's `fetch`, which delays the start.
const { setGlobalProxyFromEnv } = process.getBuiltinModule("node:http")

const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "::1"]
const PROXY_VARIABLES = ["http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"]
const SANDBOX_PROXY_PORT = "50050"

export function ensureLoopbackNoProxy(environment = process.env) {
  const { NO_PROXY, no_proxy } = environment
  // Set both spellings: a program that finds the first one ignores the other, which may be the one that the user has
  // set.
  for (const [name, value] of Object.entries({ NO_PROXY: NO_PROXY ?? no_proxy, no_proxy: no_proxy ?? NO_PROXY })) {
    const hosts = (value ?? "")
      .split(",")
      .map((host) => host.trim())
      .filter(Boolean)
    const missing = LOOPBACK_HOSTS.filter((loopback) => !hosts.some((host) => host.toLowerCase() === loopback))
    environment[name] = [...hosts, ...missing].join(",")
  }
}

/** Sets the proxy for all programs that this one starts. */
export function setProxyVariables(address: string, environment = process.env) {
  for (const name of ["http_proxy", "https_proxy"]) environment[name] = environment[name.toUpperCase()] = address
  ensureLoopbackNoProxy(environment)
}

/** If a sandbox has started the app, its variables name a proxy that works only inside the sandbox. */
export function removeSandboxProxy(environment = process.env) {
  const ports = [SANDBOX_PROXY_PORT, environment["RPC_PROXY_DEST_OVERRIDE"]?.split(":")[1]]
  for (const name of PROXY_VARIABLES) {
    if (ports.some((port) => port && environment[name]?.includes(port))) delete environment[name]
  }
}

export function useEnvProxy(warn: (message: string, error: unknown) => void) {
  ensureLoopbackNoProxy()
  removeSandboxProxy()
  try {
    const http_proxy = proxyFor("http", process.env)
    const https_proxy = proxyFor("https", process.env)
    setGlobalProxyFromEnv({ http_proxy, https_proxy, no_proxy: process.env["no_proxy"] })
  } catch (error) {
    warn("failed to load proxy environment", error)
  }
}
