import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { createElement, setRect, showOnTopOfPage } from './overlay-elements';

// The styles of the shields, which cover the frames of a page. Completely transparent shields would let clicks through
// to the frames of other sites, so the shields have an almost transparent background.
const STYLES = `
:host { all: initial !important; position: fixed !important; inset: 0 !important; z-index: 2147483646 !important;
  pointer-events: none !important; }
:host([hidden]) { display: none !important; }
div { position: fixed; top: 0; left: 0; pointer-events: auto; background: rgb(0 0 0 / 0.4%); }
`;
const SCROLLING_MS = 600;

/**
 * Puts a transparent element over each frame of a page, because clicks inside a frame couldn't be handled otherwise.
 */
export class FrameShields {
  private readonly host = createElement('div');
  private readonly root = this.host.attachShadow({ mode: 'closed' });
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    this.host.setAttribute(ANNOTATION_HOST_ATTRIBUTE, 'frames');
    const styles = new CSSStyleSheet();
    styles.replaceSync(STYLES);
    this.root.adoptedStyleSheets = [styles];
    this.host.addEventListener('wheel', this.hideWhileScrolling, { passive: true });
  }

  bringToFront = (): void => showOnTopOfPage(this.host);

  static isShieldHost = (element: Element | undefined): boolean =>
    element?.getAttribute(ANNOTATION_HOST_ATTRIBUTE) === 'frames';

  cover(frames: readonly Element[]): void {
    const shields = [...this.root.children] as HTMLElement[];
    for (const unusedShield of shields.splice(frames.length)) unusedShield.remove();
    for (const [index, frame] of frames.entries()) {
      const shield = shields[index] ?? this.root.appendChild(createElement('div'));
      setRect(shield, frame.getBoundingClientRect());
    }
  }

  remove(): void {
    clearTimeout(this.timer);
    this.host.remove();
  }

  private hideWhileScrolling = (): void => {
    this.host.hidden = true;
    this.timer = setTimeout(() => {
      this.host.hidden = false;
    }, SCROLLING_MS);
  };
}
