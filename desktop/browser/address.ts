// Checks and compares addresses for the research browser.

/** Returns the normalized address, or undefined unless it is a web address without credentials. */
export function webAddress(address: unknown) {
  const url = typeof address === "string" ? URL.parse(address.trim()) : null
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}

export function checkedAddress(address: unknown) {
  const checked = webAddress(address)
  if (!checked) throw new Error("Invalid address")
  return checked
}

const SIGN_IN_HOST =
  /^(accounts?|auth|authn|authserver|cas|idp?|ids|login|logon|oauth2?|openid|passport|saml|signin|sso|wayf)$/
const SIGN_IN_PATH =
  /^(2fa|authenticate|authorize|authserver|cas|consent|idp|login|logon|mfa|oauth2?|oidc|saml2?|shibboleth\.sso|sign-?in|sso|wayf)(\.(aspx?|do|html?|jsp|php))?$/

/** Whether the address looks like a sign-in page. */
export function isSignInAddress(address: string) {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) return false
  return (
    // Only subdomains are checked, because the site's own name can be such a word: "www.cas.cn" is the Academy of
    // Sciences.
    url.hostname
      .slice(0, -registrableDomain(url.hostname).length)
      .split(".")
      .some((label) => SIGN_IN_HOST.test(label)) ||
    url.pathname.split("/").some((name) => SIGN_IN_PATH.test(name.toLowerCase()))
  )
}

/** Second-level domains under which others can register, such as "edu" in "a.edu.cn" and "ac" in "b.ac.uk". */
const REGISTRY = /^(ac|co|com|ed|edu|gob|gouv|gov|govt|go|gv|info|lg|mil|ne|net|nhs|nom|or|org|re|res|sch|school)$/

/** Under these, anyone can publish pages or files, so each host is a site of its own. */
const SHARED_DOMAIN =
  /^((github|gitlab|gitee|readthedocs)\.io|(netlify|vercel|web|onrender|streamlit)\.app|(pages|workers|r2)\.dev|(firebaseapp|herokuapp|blogspot|wordpress|wixsite|weebly|amazonaws|googleusercontent|aliyuncs|myqcloud)\.com|(cloudfront|azurewebsites|windows)\.net|hf\.space)$/

/** Returns the part of a host name that its owner has registered, without subdomains. */
function registrableDomain(host: string) {
  // IP addresses have no subdomains.
  if (/^[\d.]+$|^\[/.test(host)) return host
  const labels = host.toLowerCase().replace(/\.$/, "").split(".")
  const [registry = "", country = ""] = labels.slice(-2)
  const domain = labels.slice(country.length === 2 && REGISTRY.test(registry) ? -3 : -2).join(".")
  return SHARED_DOMAIN.test(domain) ? labels.join(".") : domain
}

export function isSameSite(one: string, other: string) {
  const first = URL.parse(one)?.hostname
  const second = URL.parse(other)?.hostname
  return !!first && !!second && registrableDomain(first) === registrableDomain(second)
}
