import { createSignal } from "solid-js"

/** Names whoever is signed in, for work that outlives the tab that began it. The workbench keeps it current. */
export const [windowAccount, setWindowAccount] = createSignal("")
