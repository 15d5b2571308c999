import type { Unsubscribe } from '../../events';
import type { OverlayViewMessage } from '../../guest-messages';
import type { OverlayView, Rectangle } from '../../window';
import type { ChromiumGuest } from './guest';

let lastId = 0;

/** A guest page that the main process shows on top of a window's page. */
export class ChromiumOverlayView implements OverlayView {
  readonly id = ++lastId;
  private bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  private isVisible = true;
  private readonly rules = new Set<(url: string) => boolean>();

  constructor(
    readonly guest: ChromiumGuest,
    private readonly tell: (frame: OverlayViewMessage) => void,
    private readonly onClosed: () => void,
  ) {
    guest.on('will-navigate', (navigation, url) => {
      if (![...this.rules].every((rule) => rule(url))) navigation.preventDefault();
    });
    this.place();
  }

  load = (url: string) => this.guest.load(url);

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
    this.place();
  }

  setVisible(visible: boolean): void {
    this.isVisible = visible;
    this.place();
  }

  close(): void {
    this.guest.close();
    this.tell({ kind: 'remove', view: this.id });
    this.onClosed();
  }

  onNavigation(rule: (url: string) => boolean): Unsubscribe {
    this.rules.add(rule);
    return () => this.rules.delete(rule);
  }

  /** Sends the view's position to the window's page. Must be called again when that page has been reloaded. */
  place(): void {
    const { id: view, bounds, isVisible } = this;
    this.tell({ kind: 'place', view, bounds, isVisible });
  }
}
