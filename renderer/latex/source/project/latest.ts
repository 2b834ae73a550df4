/**
 * Only the answer to the latest read is taken. A caller whose read was overtaken gets the outcome of the later one,
 * so being overtaken never looks like a failure. Gives nothing once `isCurrent` says no.
 */
export function createLatestRead<Answer, Outcome>(
  isCurrent: () => boolean,
  read: () => Promise<Answer>,
  take: (answer: Answer) => Outcome
) {
  let latest: Promise<Outcome | undefined>
  return () => {
    const own: typeof latest = read().then((answer) => {
      if (!isCurrent()) return undefined
      return own === latest ? take(answer) : latest
    })
    return (latest = own)
  }
}
