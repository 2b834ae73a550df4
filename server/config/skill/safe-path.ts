import { win32 } from "node:path"

/** Whether a path from an untrusted source stays inside of its folder, on every operating system and in a URL. */
export const isSafeRelativePath = (text: string) =>
  !/[\\\0?#]/.test(text) && !URL.canParse(text) && !win32.isAbsolute(text) && text.split("/").every(isPlainName)

function isPlainName(piece: string) {
  try {
    return !/^\.{0,2}$|[/\\\0]/.test(decodeURIComponent(piece))
  } catch {
    return false
  }
}
