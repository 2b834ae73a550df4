// The sites that the research browser knows by name. Tests send these names to loopback.

export const RESEARCH_SITES = {
  cnki: {
    /** With every host below them. */
    domains: ["cnki.net", "cnki.com.cn"],
    /** They lay a check for human visitors over their pages. */
    verifying: ["kns.cnki.net", "www.cnki.net"],
    verificationPath: "/verify/"
  }
} as const

const { domains, verifying, verificationPath } = RESEARCH_SITES.cnki

export function isCnkiAddress(address: string) {
  const host = URL.parse(address)?.hostname
  return host !== undefined && domains.some((domain) => host === domain || host.endsWith(`.${domain}`))
}

export function isCnkiVerification(address: string) {
  const url = URL.parse(address)
  return url !== null && verifying.some((host) => host === url.hostname) && url.pathname.startsWith(verificationPath)
}
