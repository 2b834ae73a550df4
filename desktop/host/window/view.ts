import { EventEmitter } from "node:events"
import { WebContents } from "../contents/contents.ts"
import type { Like } from "../like.ts"

export type Shown = { contents: WebContents; bounds: Electron.Rectangle; visible: boolean }

export class View extends EventEmitter implements Like<Electron.View, "children" | "addChildView" | "removeChildView"> {
  children: View[] = []
  #parent: View | undefined
  #bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  #visible = true

  addChildView(view: View, index?: number) {
    view.#parent?.removeChildView(view)
    view.#parent = this
    this.children = this.children.toSpliced(index ?? this.children.length, 0, view)
    this.#changed()
  }

  removeChildView(view: View) {
    if (view.#parent !== this) return
    view.#parent = undefined
    this.children = this.children.filter((child) => child !== view)
    this.#changed()
  }

  getBounds() {
    return { ...this.#bounds }
  }

  setBounds(bounds: Electron.Rectangle) {
    this.#bounds = { ...bounds }
    this.emit("bounds-changed")
    this.#changed()
  }

  getVisible() {
    return this.#visible
  }

  setVisible(visible: boolean) {
    this.#visible = visible
    this.#changed()
  }

  /** The browser paints an embedded page's ground itself. */
  setBackgroundColor() {}

  /** The pages below this view, bottom first, in this view's coordinates. */
  pages(): Shown[] {
    return this.children.flatMap((child) => {
      const { x, y } = child.#bounds
      const own = child instanceof WebContentsView ? [child.webContents] : []
      const below = child.pages().map(({ contents, bounds, visible }) => ({
        contents,
        bounds: { ...bounds, x: bounds.x + x, y: bounds.y + y },
        visible: visible && child.#visible
      }))
      return [...own.map((contents) => ({ contents, bounds: child.#bounds, visible: child.#visible })), ...below]
    })
  }

  #changed() {
    if (this.#parent) this.#parent.#changed()
    else this.emit("layout")
  }
}

export class WebContentsView extends View {
  readonly webContents: WebContents

  constructor(options: { webPreferences?: WebContents["preferences"]; webContents?: WebContents } = {}) {
    super()
    this.webContents = options.webContents ?? new WebContents(options.webPreferences)
  }
}
