// Classifies the targets of links. They come from models and websites, so a click must never start a program.

import { open, realpath, stat } from "node:fs/promises"
import { extname } from "node:path"
import { fileURLToPath } from "node:url"

/** Extensions of files that a system runs, installs or follows when it opens them. */
const PROGRAM_EXTENSIONS = new Set(
  `app appimage appinstaller application appref-ms appx appxbundle bash bat cmd com command cpl chm csh deb desktop
  deskthemepack diagcab dmg exe fileloc flatpakref gadget hlp hta img inetloc inf iso jar jnlp js jse ksh library-ms lnk
  mpkg msc msi msix msixbundle msp mst msu pif pkg pl prefpane ps1 psc1 py pyc pyo pyw pyz pyzw rb rdp reg rpm run scf
  scpt scr search-ms searchconnector-ms settingcontent-ms sh terminal theme themepack tool url vb vbe vbs vhd vhdx
  webloc website workflow ws wsc wsf wsh xbap xll zsh`.split(/\s+/)
)
/** The first bytes of a script, an ELF and a Mach-O file, in hexadecimal. */
const PROGRAM_START = /^(2321|7f454c46|c[ef]faedfe|cafebabe)/

/**
 * Returns undefined for files on other computers. Even a look at such a path would send the user's Windows credentials
 * there.
 */
export function localPath(address: string) {
  const url = URL.parse(address)
  if (url?.protocol !== "file:" || url.host) return undefined
  try {
    const path = fileURLToPath(url)
    return /^[\\/]{2}/.test(path) ? undefined : path
  } catch {
    return undefined
  }
}

export async function isProgram(path: string) {
  const target = await realpath(path)
  if ([path, target].some((name) => PROGRAM_EXTENSIONS.has(extname(name).slice(1).toLowerCase()))) return true
  const status = await stat(target)
  if (!status.isFile() || (status.mode & 0o111) === 0) return false
  if (extname(target) === "") return true
  // On a USB drive or a network drive, every file may be marked as executable, so check the content.
  const file = await open(target)
  try {
    const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
    return PROGRAM_START.test(buffer.toString("hex"))
  } finally {
    await file.close()
  }
}
