// A native view lies above everything that the page draws. While a menu or a dialog covers it, a picture stands in.

/**
 * Called with `true` before something is drawn over a view, again with the answer's id once the pictures are painted
 * (only then do the views go), and with `false` when it is gone. A call that a newer one has overtaken answers nothing.
 */
export type Occlude = (active: boolean, readyID?: string) => Promise<OcclusionPreview | undefined>

export interface OcclusionPreview {
  id: string
  frames: OcclusionFrame[]
}

export interface OcclusionFrame {
  /** A data address. */
  image: string
  bounds: PageBounds
}

/** In the pixels of the window's page, whatever its zoom. */
export interface PageBounds {
  x: number
  y: number
  width: number
  height: number
}
