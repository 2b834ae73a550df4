import { type Accessor, createContext } from "solid-js"

/** True inside a group with a single call. The group's row already shows the same text as the card's title. */
export const LoneCall = createContext<Accessor<boolean>>(() => false)
