// The sites that the research browser knows by name. Tests send these names to loopback.

export const RESEARCH_SITES = {
  cnki: {
    /** With every host below them. */
    domains: ["cnki.net", "cnki.com.cn"],
    /** They lay a check for human visitors over their pages. */
    verifying: ["kns.cnki.net", "www.cnki.net"],
    verificationPath: "/verify/",
    home: "https://www.cnki.net/",
    results: "https://kns.cnki.net/kns8s/defaultresult/index",
    errorPage: "bar.cnki.net/bar/errormsg.html"
  },
  arxiv: { home: "https://arxiv.org/", search: "https://arxiv.org/search/" },
  wanfang: { home: "https://www.wanfangdata.com.cn/" },
  // It has no https.
  cqvip: { home: "http://qikan.cqvip.com/" }
} as const

const { verifying, verificationPath } = RESEARCH_SITES.cnki

/** Shown in the place of a file that can't be had. */
export function isCnkiError(address: string) {
  const url = URL.parse(address)
  return url !== null && (url.host + url.pathname).toLowerCase() === RESEARCH_SITES.cnki.errorPage
}

export function isCnkiVerification(address: string) {
  const url = URL.parse(address)
  return url !== null && verifying.some((host) => host === url.hostname) && url.pathname.startsWith(verificationPath)
}
