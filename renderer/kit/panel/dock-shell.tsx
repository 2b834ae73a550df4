// The surfaces around the message box: a raised shell, and a flat tray attached to it.

import { type ComponentProps, splitProps } from "solid-js"
import "./dock-shell.css"

export const DockShell = (props: ComponentProps<"div">) => <div data-dock-surface="shell" {...props} />

export const DockShellForm = (props: ComponentProps<"form">) => <form data-dock-surface="shell" {...props} />

/** `attach` names the edge that is hidden under a shell. */
export function DockTray(props: ComponentProps<"div"> & { attach?: "none" | "top" | "bottom" }) {
  const [own, rest] = splitProps(props, ["attach"])
  return <div data-dock-surface="tray" data-dock-attach={own.attach ?? "none"} {...rest} />
}
