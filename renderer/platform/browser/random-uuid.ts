// Browsers don't offer this function to pages that were loaded over plain HTTP from another computer.

/** A UUID of version 4 (RFC 9562): all digits are random, except for the version and the upper bits of the variant. */
crypto.randomUUID ??= () =>
  "10000000-1000-4000-8000-100000000000".replace(/[018]/g, (digit) => {
    const [byte = 0] = crypto.getRandomValues(new Uint8Array(1))
    return (Number(digit) ^ ((byte & 15) >> (Number(digit) / 4))).toString(16)
  }) as ReturnType<Crypto["randomUUID"]>
