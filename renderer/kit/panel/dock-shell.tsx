// The surfaces around the composer: a raised shell, and a flat tray that tucks against it.

import { type ComponentProps, splitProps } from "solid-js"
import "./dock-shell.css"

export const DockShell = (props: ComponentProps<"div">) => <div data-dock-surface="shell" {...props} />

export const DockShellForm = (props: ComponentProps<"form">) => <form data-dock-surface="shell" {...props} />

/** `attach` names the edge that hides under a shell. */
export function DockTray(props: ComponentProps<"div"> & { attach?: "none" | "top" | "bottom" }) {
  const [own, rest] = splitProps(props, ["attach"])
  return <div data-dock-surface="tray" data-dock-attach={own.attach ?? "none"} {...rest} />
}
