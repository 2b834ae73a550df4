import tls from "node:tls"

/**
 * Trusts the system's certificates, because universities and companies inspect traffic with their own root certificate.
 * Reading them takes a fifth of a second, so it waits for the first encrypted connection: Node creates a context for
 * each of them.
 */
export function trustSystemCertificates() {
  const { createSecureContext } = tls
  tls.createSecureContext = (options) => {
    tls.createSecureContext = createSecureContext
    try {
      tls.setDefaultCACertificates([
        ...new Set([...tls.getCACertificates("default"), ...tls.getCACertificates("system")])
      ])
    } catch (error) {
      console.warn("failed to load system certificates", error)
    }
    return createSecureContext(options)
  }
}
