const sides = ['top', 'bottom', 'left', 'right'] as const;

/** Parses a placement such as "top-end". The default side is "bottom", and the default alignment is "center". */
export function parsePlacement(placement: string) {
  const [side, align] = placement.split('-');
  return {
    side: sides.find((known) => known === side) ?? 'bottom',
    align: align === 'start' || align === 'end' ? align : ('center' as const),
  };
}
