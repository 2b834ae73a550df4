/** For `catch`, where a failure counts as no answer. */
export const failed = (attempt: string) => (error: unknown) => {
  console.warn(`Could not ${attempt}`, error)
  return null
}
