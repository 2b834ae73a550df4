// Native views are drawn above everything in the page. While a menu or dialog covers one, a screenshot replaces it.

/**
 * Call it with `true` before drawing something over a view. It returns screenshots of the views: call it again with
 * their id once they are painted, and only then are the views hidden. Call it with `false` when the menu or dialog is
 * closed. A call returns undefined if a newer one has replaced it.
 */
export type Occlude = (active: boolean, readyID?: string) => Promise<OcclusionPreview | undefined>

export interface OcclusionPreview {
  id: string
  frames: OcclusionFrame[]
}

export interface OcclusionFrame {
  /** A data URL. */
  image: string
  bounds: PageBounds
}

/** In CSS pixels of the window's page, whatever its zoom. */
export interface PageBounds {
  x: number
  y: number
  width: number
  height: number
}
