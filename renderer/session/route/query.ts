import { useSearchParams } from "@solidjs/router"

/** Reads a parameter of the router's address. One that is empty or repeated counts as absent. */
export function useQueryText() {
  const [search] = useSearchParams()
  return (name: "draftId" | "prompt" | "choose-project") => {
    const value = search[name]
    return typeof value === "string" && value ? value : undefined
  }
}
