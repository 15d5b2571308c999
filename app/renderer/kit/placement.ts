const sides = ['top', 'bottom', 'left', 'right'] as const;

/** Reads "top-end" and the like; an unknown side opens below, an unknown alignment centres. */
export function parsePlacement(placement: string) {
  const [side, align] = placement.split('-');
  return {
    side: sides.find((known) => known === side) ?? 'bottom',
    align: align === 'start' || align === 'end' ? align : ('center' as const),
  };
}
