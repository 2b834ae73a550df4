import { type ComponentProps, splitProps } from "solid-js"
import "./card.css"

export function Card(props: ComponentProps<"div"> & { variant?: "normal" | "error" | "warning" | "success" | "info" }) {
  const [own, rest] = splitProps(props, ["variant"])
  return <div data-component="card" data-variant={own.variant ?? "normal"} {...rest} />
}

/** An icon in the title takes the card's colour, so that the background alone doesn't convey the state. */
export const CardTitle = (props: ComponentProps<"div">) => <div data-slot="card-title" {...props} />

export const CardDescription = (props: ComponentProps<"div">) => <div data-slot="card-description" {...props} />
