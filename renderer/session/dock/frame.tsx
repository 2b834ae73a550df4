// The surfaces of the docks: a raised shell for the body, and a flat tray that tucks against it.

import { type ComponentProps, type JSX, onMount, type ParentProps, splitProps } from "solid-js"
import "./frame.css"

export const DockShell = (props: ComponentProps<"div">) => <div data-dock-surface="shell" {...props} />

/** `attach` names the edge that hides under a shell. */
export function DockTray(props: ComponentProps<"div"> & { attach?: "none" | "top" | "bottom" }) {
  const [own, rest] = splitProps(props, ["attach"])
  return <div data-dock-surface="tray" data-dock-attach={own.attach ?? "none"} {...rest} />
}

interface DockPromptProps {
  kind: "permission" | "question" | "latex-engine"
  label: string
  header: JSX.Element
  footer: JSX.Element
  onKeyDown?: (event: KeyboardEvent) => void
  ref?: (root: HTMLDivElement) => void
}

/** Something that the agent waits for. */
export function DockPrompt(props: ParentProps<DockPromptProps>) {
  let root!: HTMLDivElement
  // It takes the focus that the editor has lost. No button does: the user may be in the middle of typing.
  onMount(() => document.activeElement === document.body && root.focus({ preventScroll: true }))
  return (
    <div
      ref={(element) => {
        root = element
        props.ref?.(element)
      }}
      data-component="dock-prompt"
      data-kind={props.kind}
      role="group"
      aria-label={props.label}
      tabIndex={-1}
      onKeyDown={(event) => props.onKeyDown?.(event)}
    >
      <DockShell data-slot={`${props.kind}-body`}>
        <div data-slot={`${props.kind}-header`}>{props.header}</div>
        <div data-slot={`${props.kind}-content`}>{props.children}</div>
      </DockShell>
      <DockTray attach="top" data-slot={`${props.kind}-footer`}>
        {props.footer}
      </DockTray>
    </div>
  )
}

/** The second click of a double click would land on the next request, which the user has not read. */
export const onFirstClick = (action: () => unknown) => (event: MouseEvent) => event.detail <= 1 && void action()
