// Plain JavaScript, because it also runs before any package is installed.

const OLD_MIRROR = /^https?:\/\/(registry\.)?npm\.taobao\.org(?=\/|$)/

/**
 * Many guides still name the old addresses of China's mirror of packages and of Electron. They have moved, and the
 * certificate there has expired.
 *
 * @param {string} address
 */
export const currentMirror = (address) => address.replace(OLD_MIRROR, "https://$1npmmirror.com")
