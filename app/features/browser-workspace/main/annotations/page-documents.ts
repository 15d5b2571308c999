import { randomUUID } from 'node:crypto';
import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents } from '../../../../shell';

interface PageDocument {
  id: string;
  /** Whether the page is loading another document. */
  isNavigating: boolean;
  cleanUps: CleanUps;
}

const newId = () => `doc_${randomUUID()}`;

/** Assigns an ID to the document that a guest page shows. The ID changes with each navigation, including a reload. */
export class PageDocuments {
  private readonly pages = new Map<GuestContents, PageDocument>();

  /** `onLeft` is called when a guest page leaves its document or is destroyed. */
  constructor(private readonly onLeft: (guest: GuestContents) => void) {}

  observe(guest: GuestContents): void {
    if (guest.isDestroyed() || this.pages.has(guest)) return;
    const page: PageDocument = { id: newId(), isNavigating: false, cleanUps: new CleanUps() };
    this.pages.set(guest, page);
    page.cleanUps.add(
      guest.on('navigation-started', ({ isMainFrame, isSameDocument }) => {
        if (!isMainFrame) return;
        page.id = newId();
        page.isNavigating = !isSameDocument;
        this.onLeft(guest);
      }),
      guest.on('navigated', ({ isSameDocument }) => {
        if (!isSameDocument) page.isNavigating = false;
      }),
      // The navigation has ended, even if it didn't lead to a new document, for example because it was a download.
      guest.on('loading-stopped', () => {
        page.isNavigating = false;
      }),
      guest.on('destroyed', () => {
        this.onLeft(guest);
        this.forget(guest);
      }),
    );
  }

  /** Returns the ID of the page's current document, or undefined while the page is loading another one. */
  idOf(guest: GuestContents): string | undefined {
    const page = this.pages.get(guest);
    return page && !page.isNavigating && !guest.isDestroyed() ? page.id : undefined;
  }

  forget(guest: GuestContents): void {
    this.pages.get(guest)?.cleanUps.run();
    this.pages.delete(guest);
  }

  forgetAll(): void {
    for (const guest of Array.from(this.pages.keys())) this.forget(guest);
  }
}
