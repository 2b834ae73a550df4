/*
 * Draws the icon of an external program as a span, whose stylesheet receives the picture for dark
 * and for light backgrounds in two CSS variables. `openInAppIcons` lists one or two pictures for
 * each id, and the accepted ids are derived from its keys, so the table alone decides which
 * programs have an icon.
 */
import android from "material-icon-theme/icons/android.svg"
import terminal from "material-icon-theme/icons/console.svg"
import cursor from "material-icon-theme/icons/cursor.svg"
import cursorLight from "material-icon-theme/icons/cursor_light.svg"
import paper from "material-icon-theme/icons/document.svg"
import folderOpen from "material-icon-theme/icons/folder-open.svg"
import powershell from "material-icon-theme/icons/powershell.svg"
import sublime from "material-icon-theme/icons/sublime.svg"
import swift from "material-icon-theme/icons/swift.svg"
import vscode from "material-icon-theme/icons/vscode.svg"
import warp from "material-icon-theme/icons/warp.svg"
import warpLight from "material-icon-theme/icons/warp_light.svg"
import { type ComponentProps, splitProps } from "solid-js"
import "./app-icon.css"

export type AppIconName = keyof typeof openInAppIcons

/**
 * `style` is left out of the props because the two picture variables occupy it.
 */
export function AppIcon(props: Omit<ComponentProps<"span">, "id" | "style" | "children"> & { id: AppIconName }) {
  const [own, rest] = splitProps(props, ["id"])
  // The first picture serves dark backgrounds and the last one light backgrounds. `cursor`
  // therefore gets two different drawings, while `zed`, with a single entry, gets the same one for
  // both.
  const pictures = () => openInAppIcons[own.id].map((picture) => `url("${picture}")`)
  return (
    <span
      data-component="app-icon"
      aria-hidden="true"
      style={{ "--picture-dark": pictures()[0], "--picture-light": pictures().at(-1) }}
      {...rest}
    />
  )
}

/** Icons of the file icon set, some with one for light backgrounds. Other programs get a generic icon. */
export const openInAppIcons = {
  vscode: [vscode],
  cursor: [cursor, cursorLight],
  zed: [paper],
  "file-explorer": [folderOpen],
  finder: [folderOpen],
  terminal: [terminal],
  iterm2: [terminal],
  ghostty: [terminal],
  warp: [warp, warpLight],
  xcode: [swift],
  "android-studio": [android],
  antigravity: [paper],
  textmate: [paper],
  powershell: [powershell],
  "sublime-text": [sublime]
}
