import { splitProps } from "solid-js"
import { Picture, type PictureProps } from "./file/picture.tsx"

export type AppIconName = keyof typeof openInAppIcons

export function AppIcon(props: Omit<PictureProps, "id"> & { id: AppIconName }) {
  const [own, rest] = splitProps(props, ["id"])
  const names = () => openInAppIcons[own.id]
  return <Picture data-component="app-icon" dark={names()[0]} light={names().at(-1)} {...rest} />
}

/** From the file icon set, with a second one for light backgrounds. A program that it lacks shows what kind it is. */
export const openInAppIcons = {
  vscode: ["vscode"],
  cursor: ["cursor", "cursor_light"],
  zed: ["document"],
  "file-explorer": ["folder-open"],
  finder: ["folder-open"],
  terminal: ["console"],
  iterm2: ["console"],
  ghostty: ["console"],
  warp: ["warp", "warp_light"],
  xcode: ["swift"],
  "android-studio": ["android"],
  antigravity: ["document"],
  textmate: ["document"],
  powershell: ["powershell"],
  "sublime-text": ["sublime"]
}
