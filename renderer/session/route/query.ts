import { useSearchParams } from "@solidjs/router"

/** Reads a query parameter. Returns undefined if it is empty or repeated. */
export function useQueryText() {
  const [search] = useSearchParams()
  return (name: "draftId" | "prompt" | "choose-project") => {
    const value = search[name]
    return typeof value === "string" && value ? value : undefined
  }
}
