import { type ComponentProps, splitProps } from "solid-js"

export interface MarkdownProps extends Omit<ComponentProps<"div">, "children" | "ref"> {
  text: string
  /** What the text is known by, such as its part's id. It keys the cached HTML and selects the citation sources. */
  cacheKey?: string | undefined
  /** The text is still growing. */
  streaming?: boolean | undefined
}

export function Markdown(props: MarkdownProps) {
  const [own, rest] = splitProps(props, ["text", "cacheKey", "streaming"])
  return (
    <div data-component="markdown" {...rest}>
      {own.text}
    </div>
  )
}
