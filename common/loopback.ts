/** Names and addresses that can mean no other machine. */
export const isLoopback = (host = "") => /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|\[?::1\]?)$/i.test(host)

/** Nobody on the way can read or change what goes to it: plain http is for this machine only. */
export const isSecure = ({ protocol, hostname }: URL) =>
  protocol === "https:" || (protocol === "http:" && isLoopback(hostname))
