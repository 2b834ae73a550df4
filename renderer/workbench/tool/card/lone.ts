import { type Accessor, createContext } from "solid-js"

/** True inside a group of one call, whose line already says what the card's line would. */
export const LoneCall = createContext<Accessor<boolean>>(() => false)
