/** Whether a host name or address always means this computer. */
export const isLoopback = (host = "") => /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|\[?::1\]?)$/i.test(host)

/** Whether data to this address is safe from others on the network: https, or http on this computer. */
export const isSecure = ({ protocol, hostname }: URL) =>
  protocol === "https:" || (protocol === "http:" && isLoopback(hostname))
