const devices = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³]) *(\.|$)/i

export const MAX_NAME_LENGTH = 255

/**
 * Whether a file or folder can have this name on Windows. Some names are devices, which discard what is written. Text
 * after a colon names a hidden stream. Files whose name ends with a dot or space can't be opened again.
 */
export const isWindowsName = (name: string) =>
  name.length <= MAX_NAME_LENGTH && !devices.test(name) && !/[<>:"|?*\p{Cc}]|[. ]$/u.test(name)

/** Changes a name so that it is possible on Windows, unless it is too long. */
export function windowsName(name: string) {
  const safe = name.replace(/[<>:"|?*\p{Cc}]|[. ]$/gu, "_")
  return devices.test(safe) ? `_${safe}` : safe
}
