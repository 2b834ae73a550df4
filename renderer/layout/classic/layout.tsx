// The classic frame of a window: the projects on a rail, and the routed page beside it.

import { A } from "@solidjs/router"
import { For, type ParentProps } from "solid-js"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import "./layout.css"

export default function LegacyLayout(props: ParentProps) {
  const { projects } = useLayout()
  return (
    <div data-component="classic-layout">
      <nav data-slot="classic-rail">
        <For each={projects.list()}>
          {(project) => <A href={legacyNewSessionHref(project.worktree)}>{displayName(project)[0]}</A>}
        </For>
      </nav>
      {props.children}
    </div>
  )
}
