/**
 * The tag name of the element that shows a guest page inside the window's page. Its attributes `src`, `partition`
 * and `allowpopups` are read only once, when it is added to the document. Removing the element closes the guest
 * page. Styling, hiding or moving the element on the screen doesn't affect the guest page.
 */
export const GUEST_ELEMENT = 'guest-page';

/** The events of the guest-page element, with the types of their `detail`. */
export interface GuestElementEvents {
  'guest-attached': null;
  'guest-document-ready': null;
  /** The guest page's process has ended, or could not be started (reason "launch-failed"). */
  'guest-process-gone': { reason: string };
  /** A message from the script in a guest page to the page that embeds it. */
  'guest-message': { channel: string; args: unknown[] };
}

export interface GuestElementProperties {
  /** The guest page's id in the main process. Reading it throws until the guest page has been attached. */
  readonly contentsId: number;
  /** The text that the user has typed in the guest page since the last click, or since pressing Enter or Tab. */
  readonly lastTypedText: string;
}
