// The arguments of the bubblewrap sandbox. It is needed because TeX's options don't restrict what a document can embed
// in its PDF: any file that the user can read.

import { posix } from "node:path"

export interface Sandbox {
  bwrap: string
  /** Folders of the TeX installation and the user's fonts, visible in the sandbox at the same paths. */
  readable: readonly string[]
  /** The user's `~/.fonts`. It is mounted below the sandbox's home folder, where fontconfig looks for it. */
  homeFonts: string
}

/** The only writable folders, as the programs see them. */
export const SANDBOX_FOLDERS = { root: "/job", home: "/scratch" }

/** They hold nothing private. */
export const SYSTEM_FOLDERS = [
  "/usr",
  "/bin",
  "/lib",
  "/lib64",
  "/var/lib/texmf",
  "/var/lib/ghostscript",
  "/var/cache/fontconfig"
]
/** Names in /etc. */
const ETC_NAMES = ["texmf", "texlive", "fonts", "alternatives", "papersize", "ld.so.cache", "localtime"]

export function sandboxArguments(sandbox: Sandbox, place: { root: string; home: string; directory: string }) {
  const readable = [...SYSTEM_FOLDERS, ...ETC_NAMES.map((name) => `/etc/${name}`), ...sandbox.readable]
  return [
    ["--unshare-all", "--die-with-parent", "--new-session", "--cap-drop", "ALL"],
    ["--dev", "/dev", "--tmpfs", "/tmp"],
    ...readable.map((path) => ["--ro-bind-try", path, path]),
    ["--bind", place.root, SANDBOX_FOLDERS.root, "--bind", place.home, SANDBOX_FOLDERS.home],
    ["--ro-bind-try", sandbox.homeFonts, `${SANDBOX_FOLDERS.home}/.fonts`],
    ["--chdir", posix.join(SANDBOX_FOLDERS.root, place.directory)]
  ].flat()
}
