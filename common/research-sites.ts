// The sites that the research browser treats specially. Tests resolve these names to loopback.

export const RESEARCH_SITES = {
  cnki: {
    /** These domains with all their subdomains. */
    domains: ["cnki.net", "cnki.com.cn"],
    /** These hosts may cover their pages with a check for human visitors. */
    verifyingHosts: ["kns.cnki.net", "www.cnki.net"],
    verificationPath: "/verify/",
    home: "https://www.cnki.net/",
    results: "https://kns.cnki.net/kns8s/defaultresult/index",
    errorPage: "bar.cnki.net/bar/errormsg.html"
  },
  arxiv: { home: "https://arxiv.org/", search: "https://arxiv.org/search/" },
  wanfang: { home: "https://www.wanfangdata.com.cn/" },
  // This site doesn't support https.
  cqvip: { home: "http://qikan.cqvip.com/" }
} as const

const { verifyingHosts, verificationPath } = RESEARCH_SITES.cnki

/** Whether this is the error page that replaces a file which can't be downloaded. */
export function isCnkiError(address: string) {
  const url = URL.parse(address)
  return url !== null && (url.host + url.pathname).toLowerCase() === RESEARCH_SITES.cnki.errorPage
}

export function isCnkiVerification(address: string) {
  const url = URL.parse(address)
  return (
    url !== null && verifyingHosts.some((host) => host === url.hostname) && url.pathname.startsWith(verificationPath)
  )
}
