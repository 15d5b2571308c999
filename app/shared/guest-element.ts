/**
 * The element that shows a guest page inside the window's own. Its attributes are read once, when it
 * comes into the document: `src`, `partition` and `allowpopups`. Taking it out ends the guest;
 * styling, hiding and moving it on the screen leave the page as it is.
 */
export const GUEST_ELEMENT = 'guest-page';

/** Events of the element, with what their `detail` holds. */
export interface GuestElementEvents {
  'guest-attached': null;
  'guest-document-ready': null;
  /** Reason "launch-failed" when there never was one. */
  'guest-process-gone': { reason: string };
  /** The guest script's word to the page that holds the element. */
  'guest-message': { channel: string; args: unknown[] };
}

export interface GuestElementProperties {
  /** The number under which the main process knows the guest; throws until it is attached. */
  readonly contentsId: number;
}
