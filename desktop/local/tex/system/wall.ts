// The bubblewrap sandbox. TeX's own switches do not confine reading: a document can embed any file in its PDF.

import { posix } from "node:path"

export interface Wall {
  bwrap: string
  /** The installation's folders and the user's fonts, each at its own path. */
  readable: readonly string[]
  /** The user's `~/.fonts`, which fontconfig looks for below whatever is the home folder. */
  homeFonts: string
}

/** The only two folders that can be written, as the programs see them. */
export const INSIDE = { root: "/job", home: "/scratch" }

const SYSTEM = ["/usr", "/bin", "/lib", "/lib64", "/var/lib/texmf", "/var/lib/ghostscript", "/var/cache/fontconfig"]
/** Of /etc, only these. */
const SETTINGS = ["texmf", "texlive", "fonts", "alternatives", "papersize", "ld.so.cache", "localtime"]

export function wallArguments(wall: Wall, place: { root: string; home: string; directory: string }) {
  const readable = [...SYSTEM, ...SETTINGS.map((name) => `/etc/${name}`), ...wall.readable]
  return [
    ["--unshare-all", "--die-with-parent", "--new-session", "--cap-drop", "ALL"],
    ["--dev", "/dev", "--tmpfs", "/tmp"],
    ...readable.map((path) => ["--ro-bind-try", path, path]),
    ["--bind", place.root, INSIDE.root, "--bind", place.home, INSIDE.home],
    ["--ro-bind-try", wall.homeFonts, `${INSIDE.home}/.fonts`],
    ["--chdir", posix.join(INSIDE.root, place.directory)]
  ].flat()
}
