/** Scrolls a horizontal row with a vertical wheel, because most mice have no horizontal one. */
export const scrollSideways = ({ currentTarget, deltaY }: { currentTarget: EventTarget | null; deltaY: number }) =>
  (currentTarget as Element).scrollBy({ left: deltaY })
