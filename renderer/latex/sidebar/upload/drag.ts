export const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") ?? false

/** "dragleave" also fires when the pointer moves onto a child. */
export const hasLeft = ({ currentTarget, relatedTarget }: DragEvent) =>
  !(currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget))
