import { EventEmitter } from "node:events"
import type { Like } from "#desktop/host/electron-like.ts"

class NativeTheme extends EventEmitter implements Like<Electron.NativeTheme> {
  #source: Electron.NativeTheme["themeSource"] = "system"
  #systemIsDark = false

  get themeSource() {
    return this.#source
  }

  set themeSource(source) {
    if (source === this.#source) return
    this.#source = source
    this.emit("updated")
  }

  get shouldUseDarkColors() {
    return this.#source === "system" ? this.#systemIsDark : this.#source === "dark"
  }

  /** Only a page can read the system's colour scheme, so it counts as light until the first window is open. */
  setSystemDark(dark: boolean) {
    if (dark === this.#systemIsDark) return
    this.#systemIsDark = dark
    if (this.#source === "system") this.emit("updated")
  }
}

export const nativeTheme = new NativeTheme().setMaxListeners(0)
