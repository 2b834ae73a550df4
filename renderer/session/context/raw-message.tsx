/*
 * Renders one message as an accordion item whose body is the message and its parts as JSON. The
 * header reads the message directly, while the body builds a virtual file in a memo and passes it
 * to the file component from context, so that component must be provided further up.
 */
import { createMemo } from "solid-js"
import type { Message, Part } from "#common/message.ts"
import { checksum } from "#renderer/kit/checksum.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { useFileComponent } from "#renderer/platform/file-component.ts"

interface Props {
  message: Message
  /**
   * Called within the memo, so changed parts rebuild the JSON.
   */
  getParts: (messageID: string) => readonly Part[]
  onRendered: () => void
}

/** A collapsible item with the stored JSON of a message. */
export const RawMessage = (props: Props & { time: (ms: number) => string }) => (
  <Accordion.Item value={props.message.id}>
    <StickyAccordionHeader>
      <Accordion.Trigger>
        <b>{props.message.role}</b>
        <code>{props.message.id}</code>
        <time>{props.time(props.message.time.created)}</time>
        <Icon name="chevron-grabber-vertical" size="small" />
      </Accordion.Trigger>
    </StickyAccordionHeader>
    <Accordion.Content>
      <RawMessageContent message={props.message} getParts={props.getParts} onRendered={props.onRendered} />
    </Accordion.Content>
  </Accordion.Item>
)

function RawMessageContent(props: Props) {
  const File = useFileComponent()
  const file = createMemo(() => {
    const { message } = props
    const contents = JSON.stringify({ message, parts: props.getParts(message.id) }, null, 2)
    // A checksum as key ties cached results to the exact text. The id is the fallback when there
    // is none.
    return { name: `${message.role}-${message.id}.json`, contents, cacheKey: checksum(contents) ?? message.id }
  })
  return <File mode="text" file={file()} onRendered={props.onRendered} />
}
