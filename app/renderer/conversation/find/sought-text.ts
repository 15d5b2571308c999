/** The page and the source of a row are searched for the same words, and in the same way. */

export const soughtText = (query: string): string =>
  query.trim().replace(/\s+/g, ' ').toLowerCase();

/** Where the text says it, one place behind the other. */
export function placesOf(text: string, sought: string): number[] {
  const places: number[] = [];
  let place = text.indexOf(sought);
  while (place >= 0) {
    places.push(place);
    place = text.indexOf(sought, place + sought.length);
  }
  return places;
}
