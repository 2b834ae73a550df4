/** Names and addresses that can mean no other machine. */
export const isLoopback = (host = "") => /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|\[?::1\]?)$/i.test(host)
