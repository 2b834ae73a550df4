import { type ComponentProps, splitProps } from "solid-js"
import "./card.css"

export function Card(props: ComponentProps<"div"> & { variant?: "normal" | "error" | "warning" | "success" | "info" }) {
  const [own, rest] = splitProps(props, ["variant"])
  return <div data-component="card" data-variant={own.variant ?? "normal"} {...rest} />
}

/** An icon in it takes the card's colour, so that the state is not told by the background alone. */
export const CardTitle = (props: ComponentProps<"div">) => <div data-slot="card-title" {...props} />

export const CardDescription = (props: ComponentProps<"div">) => <div data-slot="card-description" {...props} />
