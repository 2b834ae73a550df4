import { type ComponentProps, splitProps } from "solid-js"
import "./field.css"

/** An input that looks like the text it edits. */
export function InlineInput(props: Omit<ComponentProps<"input">, "width"> & { width?: string }) {
  const [own, rest] = splitProps(props, ["width", "style"])
  const style = () => {
    if (!own.width) return own.style
    return typeof own.style === "string" ? `${own.style};width:${own.width}` : { ...own.style, width: own.width }
  }
  return <input data-component="inline-input" style={style()} {...rest} />
}
