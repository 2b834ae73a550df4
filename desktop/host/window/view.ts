import { EventEmitter } from "node:events"
import { WebContents } from "#desktop/host/contents/contents.ts"
import type { Like } from "#desktop/host/electron-like.ts"

type PlacedPage = { contents: WebContents; bounds: Electron.Rectangle; radius: number; visible: boolean }

export class View extends EventEmitter implements Like<Electron.View, "children" | "addChildView" | "removeChildView"> {
  children: View[] = []
  #parent: View | undefined
  #bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  #radius = 0
  #visible = true

  addChildView(view: View, index?: number) {
    view.#parent?.removeChildView(view)
    view.#parent = this
    this.children = this.children.toSpliced(index ?? this.children.length, 0, view)
    this.#updateLayout()
  }

  removeChildView(view: View) {
    if (view.#parent !== this) return
    view.#loseFocus()
    view.#parent = undefined
    this.children = this.children.filter((child) => child !== view)
    this.#updateLayout()
  }

  getBounds() {
    return { ...this.#bounds }
  }

  setBounds(bounds: Electron.Rectangle) {
    this.#bounds = { ...bounds }
    this.emit("bounds-changed")
    this.#updateLayout()
  }

  getVisible() {
    return this.#visible
  }

  setVisible(visible: boolean) {
    if (!visible) this.#loseFocus()
    this.#visible = visible
    this.#updateLayout()
  }

  setBorderRadius(radius: number) {
    this.#radius = radius
    this.#updateLayout()
  }

  /** Does nothing, because the browser paints the background of an embedded page itself. */
  setBackgroundColor() {}

  /** Returns the pages inside this view from bottom to top, in the coordinates of this view. */
  pages(): PlacedPage[] {
    return this.children.flatMap((child) => {
      const { x, y } = child.#bounds
      const shape = { bounds: child.#bounds, radius: child.#radius, visible: child.#visible }
      const contents = child instanceof WebContentsView && child.webContents
      const ownPage = contents ? [{ contents, ...shape }] : []
      const innerPages = child.pages().map((page) => ({
        ...page,
        bounds: { ...page.bounds, x: page.bounds.x + x, y: page.bounds.y + y },
        visible: page.visible && child.#visible
      }))
      return [...ownPage, ...innerPages]
    })
  }

  /** As in Electron, no page has the keyboard focus after this, until the program or the user focuses one. */
  #loseFocus() {
    if (this instanceof WebContentsView) this.webContents?.loseFocus()
    for (const { contents } of this.pages()) contents.loseFocus()
  }

  #updateLayout() {
    if (this.#parent) this.#parent.#updateLayout()
    else this.emit("layout")
  }
}

export class WebContentsView extends View {
  readonly #contents: WebContents

  constructor(options: { webPreferences?: WebContents["preferences"]; webContents?: WebContents } = {}) {
    super()
    this.#contents = options.webContents ?? new WebContents(options.webPreferences)
  }

  /** Undefined if the page was destroyed, as in Electron. */
  get webContents(): WebContents | undefined {
    return this.#contents.isDestroyed() ? undefined : this.#contents
  }
}
