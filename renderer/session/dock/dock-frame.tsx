import { createUniqueId, type JSX, onMount, type ParentProps } from "solid-js"
import { announce } from "#renderer/kit/announcement.ts"
import { DockShell, DockTray } from "#renderer/kit/panel/dock-shell.tsx"
import "./dock-frame.css"

interface DockPromptProps {
  kind: "permission" | "question" | "latex-engine"
  label: string
  header: JSX.Element
  /** What the agent asks. Screen readers say it when the dock appears, and when it gets the focus. */
  request: JSX.Element
  footer: JSX.Element
  onKeyDown?: (event: KeyboardEvent) => void
  ref?: (root: HTMLDivElement) => void
}

/** The frame of a question or permission request. */
export function DockPrompt(props: ParentProps<DockPromptProps>) {
  const requestID = createUniqueId()
  let root!: HTMLDivElement
  let request!: HTMLDivElement
  onMount(() => {
    announce(`${props.label}\n${request.innerText}`)
    // Takes over the focus of the editor. Doesn't focus a button, which the user could press by accident while typing.
    if (document.activeElement === document.body) root.focus({ preventScroll: true })
  })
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
      aria-describedby={requestID}
      tabIndex={-1}
      onKeyDown={(event) => props.onKeyDown?.(event)}
    >
      <DockShell data-slot={`${props.kind}-body`}>
        <div data-slot={`${props.kind}-header`}>{props.header}</div>
        <div data-slot={`${props.kind}-content`}>
          <div ref={request} id={requestID}>
            {props.request}
          </div>
          {props.children}
        </div>
      </DockShell>
      <DockTray attach="top" data-slot={`${props.kind}-footer`}>
        {props.footer}
      </DockTray>
    </div>
  )
}

/** Ignores the second click of a double click, which could answer the next request before the user has read it. */
export const onFirstClick = (action: () => unknown) => (event: MouseEvent) => event.detail <= 1 && void action()
