/*
 * Lays out an optional sidebar beside a preview, with a toolbar above the preview while its flag
 * is set. The panel passes all its props on to the toolbar, which leaves out the end slot if that
 * has no content.
 */
import { children, type JSX, type ParentProps, Show } from "solid-js"
import "./shell.css"

interface ShellProps extends ParentProps {
  sidebar?: JSX.Element
  toolbar?: boolean | undefined
  toolbarStart?: JSX.Element
  toolbarEnd?: JSX.Element
}

/** A list of files beside the preview of one. */
export const SessionFilePanel = (props: ShellProps) => (
  <div data-component="file-panel">
    {props.sidebar}
    <div data-slot="file-panel-preview">
      <Show when={props.toolbar}>
        <Toolbar {...props} />
      </Show>
      {props.children}
    </div>
  </div>
)

export const SessionFilePanelEmpty = (props: ParentProps) => (
  <div data-component="file-panel-empty">{props.children}</div>
)

function Toolbar(props: ShellProps) {
  // Resolves the element once. It is read as the condition and as the content, and each direct
  // read of the prop could create it again.
  const end = children(() => props.toolbarEnd)
  return (
    <div data-slot="file-panel-toolbar">
      <div data-slot="file-panel-toolbar-start">{props.toolbarStart}</div>
      <Show when={end()}>
        <div data-slot="file-panel-toolbar-end">{end()}</div>
      </Show>
    </div>
  )
}
