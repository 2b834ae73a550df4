import { win32 } from "node:path"

/** Whether a stranger's text stays below the place where it starts, as a path on any system and as an address. */
export const isSafeRelativePath = (text: string) =>
  !/[\\\0?#]/.test(text) && !URL.canParse(text) && !win32.isAbsolute(text) && text.split("/").every(isPlainName)

function isPlainName(piece: string) {
  try {
    return !/^\.{0,2}$|[/\\\0]/.test(decodeURIComponent(piece))
  } catch {
    return false
  }
}
