import { type ComponentProps, splitProps } from "solid-js"
import "./app-icon.css"

export type AppIconName = keyof typeof openInAppIcons

export function AppIcon(props: Omit<ComponentProps<"span">, "id" | "style" | "children"> & { id: AppIconName }) {
  const [own, rest] = splitProps(props, ["id"])
  const pictures = () => openInAppIcons[own.id].map((name) => `url("/file-icons/${name}.svg")`)
  return (
    <span
      data-component="app-icon"
      aria-hidden="true"
      style={{ "--picture-dark": pictures()[0], "--picture-light": pictures().at(-1) }}
      {...rest}
    />
  )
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
