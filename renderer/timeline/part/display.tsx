import { Match, Switch } from "solid-js"
import type { PartProps } from "#renderer/timeline/part/props.ts"
import { ReasoningPartDisplay, TextPartDisplay } from "#renderer/timeline/part/text.tsx"
import { ToolPartDisplay } from "#renderer/timeline/part/tool.tsx"

/** Renders any part of an answer. Parts of other types, such as snapshots, are only for the server. */
export const PartDisplay = (props: PartProps) => (
  <Switch>
    <Match when={props.part.type === "text" && props.part}>
      {(part) => <TextPartDisplay {...props} part={part()} />}
    </Match>
    <Match when={props.part.type === "reasoning" && props.part}>
      {(part) => <ReasoningPartDisplay {...props} part={part()} />}
    </Match>
    <Match when={props.part.type === "tool" && props.part}>
      {(part) => <ToolPartDisplay {...props} part={part()} />}
    </Match>
  </Switch>
)
