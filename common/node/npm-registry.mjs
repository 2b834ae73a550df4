// Plain JavaScript, because it also runs before any package is installed.

const OLD_MIRROR = /^https?:\/\/registry\.npm\.taobao\.org(?=\/|$)/

/**
 * Many guides still name the old address of China's mirror. It has moved, and the certificate there has expired.
 *
 * @param {string} address
 */
export const currentRegistry = (address) => address.replace(OLD_MIRROR, "https://registry.npmmirror.com")
