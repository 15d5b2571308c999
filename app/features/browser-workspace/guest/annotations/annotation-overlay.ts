import type {
  BrowserAnnotationAction,
  BrowserAnnotationGuestState,
  BrowserAnnotationRect,
  BrowserAnnotationTarget,
} from '../../contract/annotations';
import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { markerRect } from './annotation-targets';
import { CommentCard } from './comment-card';
import { FrameShields } from './frame-shields';
import { createElement, setRect, showOnTopOfPage } from './overlay-elements';
import { OVERLAY_STYLES } from './overlay-styles';

/** The interval at which the annotations are repositioned, because pages can move elements without an event. */
const LAYOUT_MS = 200;
const MESSAGE_MS = 4000;
const MESSAGE_WIDTH = 260;
const POINTER_DISTANCE = 14;

interface OverlayActions {
  submit(target: BrowserAnnotationTarget, action: BrowserAnnotationAction, comment: string): void;
  sendDraft(
    target: BrowserAnnotationTarget,
    action: BrowserAnnotationAction,
    comment: string,
  ): void;
  /** Called when the page has removed the overlay. */
  onRemoved(): void;
}

interface Mark {
  box: HTMLElement;
  pin: HTMLButtonElement;
}

/** The overlay that shows the annotations on a page and lets the user add more. */
export class AnnotationOverlay {
  readonly card: CommentCard;
  private readonly host = createElement('div');
  private readonly marks = createElement('div');
  private readonly hover = createElement('div', 'hover');
  private readonly preview = createElement('div', 'preview');
  private readonly note = createElement('div', 'note');
  private noteTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly markOf = new Map<string, Mark>();
  /** The new annotation that the user hasn't submitted yet. */
  private draft: BrowserAnnotationTarget | null = null;
  private readonly shields = new FrameShields();
  private frame = 0;
  private readonly timer: ReturnType<typeof setInterval>;
  private readonly changes: MutationObserver;
  private readonly sizes = new ResizeObserver(() => this.scheduleRepaint());

  constructor(
    private state: BrowserAnnotationGuestState,
    actions: OverlayActions,
  ) {
    this.card = new CommentCard({
      submit: actions.submit,
      sendDraft: actions.sendDraft,
      onClosed: ({ target, action }) => {
        if (action === 'create') this.draft = null;
        this.repaint();
        this.markOf.get(target.id)?.pin.focus({ preventScroll: true });
      },
    });
    this.host.setAttribute(ANNOTATION_HOST_ATTRIBUTE, '');
    this.host.dataset.theme = state.theme;
    const root = this.host.attachShadow({ mode: 'closed' });
    const styles = new CSSStyleSheet();
    styles.replaceSync(OVERLAY_STYLES);
    root.adoptedStyleSheets = [styles];
    root.append(this.marks, this.hover, this.preview, this.card.element, this.note);
    this.note.hidden = true;
    this.note.setAttribute('role', 'status');
    this.showHover(null);
    this.showPreview(null);

    this.changes = new MutationObserver(() => {
      const { isConnected, parentElement } = this.host;
      // Schedule a repaint even if the overlay was removed from the page together with its dialog. The repaint adds the
      // overlay again.
      if (isConnected || parentElement?.localName === 'dialog') this.scheduleRepaint();
      else actions.onRemoved();
    });
    this.changes.observe(document, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['id', 'class', 'style', 'hidden'],
    });
    this.sizes.observe(document.documentElement);
    this.timer = setInterval(this.scheduleRepaint, LAYOUT_MS);
    this.repaint();
  }

  get hasRoom(): boolean {
    return this.state.maxTargets > 0;
  }

  get element(): Element {
    return this.host;
  }

  containsEvent = (event: Event): boolean => event.composedPath().includes(this.host);

  /**
   * Shows the current annotations of the window. An open comment card stays open as long as its annotation exists.
   */
  sync(state: BrowserAnnotationGuestState): void {
    this.state = state;
    this.host.dataset.theme = state.theme;
    if (!this.hasRoom) this.draft = null;
    const shown = this.card.shown?.target.id;
    if (shown && !this.targets.some(({ id }) => id === shown)) this.card.close();
    this.repaint();
  }

  showHover = (rect: BrowserAnnotationRect | null): void => setRect(this.hover, rect);
  showPreview = (rect: BrowserAnnotationRect | null): void => setRect(this.preview, rect);

  /** Explains that no more annotations can be added to this prompt. */
  showFullMessage({ x, y }: { x: number; y: number }): void {
    this.note.textContent =
      'This prompt can’t take more annotations. Send it, or remove an annotation.';
    const left = Math.max(0, Math.min(x + POINTER_DISTANCE, innerWidth - MESSAGE_WIDTH));
    const isLow = y > innerHeight / 2;
    Object.assign(this.note.style, {
      left: `${left}px`,
      top: isLow ? '' : `${y + POINTER_DISTANCE}px`,
      bottom: isLow ? `${innerHeight - y + POINTER_DISTANCE}px` : '',
    });
    this.note.hidden = false;
    clearTimeout(this.noteTimer);
    this.noteTimer = setTimeout(() => {
      this.note.hidden = true;
    }, MESSAGE_MS);
  }

  /** Shows a new annotation and opens its comment card. */
  addDraft(target: BrowserAnnotationTarget): void {
    this.draft = target;
    this.repaint();
    this.open(target);
  }

  scheduleRepaint = (): void => {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.repaint();
    });
  };

  /**
   * Updates the positions of all annotations. Reuses their buttons, because a new button would lose the focus or a
   * click that has already begun.
   */
  repaint(): void {
    this.shields.bringToFront();
    showOnTopOfPage(this.host);
    const { targets } = this;
    for (const [id, { box }] of this.markOf) {
      if (targets.some((target) => target.id === id)) continue;
      box.remove();
      this.markOf.delete(id);
    }
    for (const [index, target] of targets.entries()) this.paint(target, index + 1);
    const { shown } = this.card;
    if (shown) this.card.updatePosition(markerRect(shown.target));
    if (!this.hasRoom) this.showHover(null);
    this.shields.cover([...document.querySelectorAll('iframe')]);
  }

  remove(): void {
    cancelAnimationFrame(this.frame);
    clearInterval(this.timer);
    clearTimeout(this.noteTimer);
    this.changes.disconnect();
    this.sizes.disconnect();
    this.shields.remove();
    this.host.remove();
  }

  private get targets(): BrowserAnnotationTarget[] {
    return this.draft ? [...this.state.targets, this.draft] : this.state.targets;
  }

  private paint(target: BrowserAnnotationTarget, number: number): void {
    const mark = this.markOf.get(target.id) ?? this.addMark(target);
    const rect = markerRect(target);
    setRect(mark.box, rect);
    if (!rect) return;
    const { pin } = mark;
    // Places the button on the corner of the annotation, but not outside the page.
    const offset = (coordinate: number) => `${Math.max(-12, -2 - coordinate)}px`;
    Object.assign(pin.style, { left: offset(rect.x), top: offset(rect.y) });
    pin.ariaLabel = `${target === this.draft ? 'New annotation' : 'Annotation'} ${number}`;
    if (pin.textContent !== String(number)) pin.textContent = String(number);
  }

  private addMark({ id }: BrowserAnnotationTarget): Mark {
    const mark = { box: createElement('div', 'mark'), pin: createElement('button', 'pin') };
    mark.pin.type = 'button';
    mark.pin.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      const target = this.targets.find((each) => each.id === id);
      if (!event.isTrusted || !target) return;
      // Another card would replace the open one. As after a click outside that card, its unsaved text isn't discarded.
      if (this.card.hasUnsavedText) this.card.requestClose();
      else this.open(target);
    });
    mark.box.append(mark.pin);
    this.marks.append(mark.box);
    this.markOf.set(id, mark);
    return mark;
  }

  private open(target: BrowserAnnotationTarget): void {
    const isDraft = target === this.draft;
    const { targets, comments } = this.state;
    this.card.show({
      target,
      action: isDraft ? 'create' : 'update',
      isEditing: isDraft,
      number: isDraft ? targets.length + 1 : targets.indexOf(target) + 1,
      comment: comments[target.id] ?? '',
    });
    this.showHover(null);
    this.card.updatePosition(markerRect(target));
  }
}
