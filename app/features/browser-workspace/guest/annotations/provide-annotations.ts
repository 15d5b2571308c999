import type { GuestEndpoint } from '../../../../shell/page/guest-transport';
import { validateGuestCancelMessage, validateGuestState } from '../../contract/annotation-messages';
import { clipRectToViewport } from '../../contract/annotation-rects';
import {
  type BrowserAnnotationAction,
  type BrowserAnnotationGuestState,
  type BrowserAnnotationTarget,
  BROWSER_ANNOTATION_GUEST_CHANNELS as CHANNELS,
} from '../../contract/annotations';
import { AnnotationOverlay } from './annotation-overlay';
import {
  elementAt,
  elementTarget,
  getPageViewport,
  markerRect,
  regionTarget,
  scrollToTarget,
} from './annotation-targets';
import {
  applyAnnotationCapacity,
  beginAnnotationGesture,
  consumeAnnotationClick,
  finishAnnotationGesture,
  getDraggedRect,
  matchesGesture,
  moveAnnotationGesture,
  NO_GESTURE,
  prepareAnnotationSubmission,
} from './gestures';

declare global {
  // Returns whether the user is annotating the page. While this is the case, the agents' tools don't click.
  var __vostrelIsMarking: (() => boolean) | undefined;
}

/**
 * The maximum time for which the page gets no input after the user has submitted an annotation. The pause usually ends
 * much earlier, when the main process has taken the screenshot and continues or ends the annotation mode.
 */
const MAX_PAUSE_MS = 10_000;

interface Session {
  id: string;
  overlay: AnnotationOverlay;
}

const stopEvent = (event: Event) => {
  event.preventDefault();
  event.stopImmediatePropagation();
};

/** Lets the user annotate the page whenever the main process requests it. */
export function setUpAnnotations(endpoint: GuestEndpoint): void {
  let session: Session | null = null;
  // State of the current mouse press. Not part of `Session`, because the last press's click event arrives after the
  // session has ended.
  let gesture = NO_GESTURE;
  let capture: { element: Element; pointerId: number } | null = null;

  let submitted = { sessionId: '', pausedUntil: 0 };

  const isPaused = () => !session && performance.now() < submitted.pausedUntil;
  globalThis.__vostrelIsMarking = () => session !== null || isPaused();

  const releasePointer = () => {
    const captured = capture;
    capture = null;
    try {
      captured?.element.releasePointerCapture(captured.pointerId);
    } catch {
      // Releasing pointer capture throws if the browser has already released it.
    }
  };
  const capturePointer = ({ target, pointerId }: PointerEvent, overlay: AnnotationOverlay) => {
    for (const element of [target, overlay.element]) {
      if (!(element instanceof Element)) continue;
      try {
        element.setPointerCapture(pointerId);
        capture = { element, pointerId };
        return;
      } catch {
        // Tries the next element.
      }
    }
  };
  const clearGesture = () => {
    releasePointer();
    gesture = NO_GESTURE;
    session?.overlay.showPreview(null);
  };

  const endSession = (keepsClickBlock = false) => {
    const isBlocked = keepsClickBlock && gesture.blockNextClick;
    clearGesture();
    gesture = { ...NO_GESTURE, blockNextClick: isBlocked };
    session?.overlay.remove();
    session = null;
  };
  const cancelFromPage = () => {
    if (!session) return;
    const { id: sessionId } = session;
    endSession();
    endpoint.message(CHANNELS.guestCancelled.name, { sessionId });
  };

  type SendAnnotation = (
    target: BrowserAnnotationTarget,
    action: BrowserAnnotationAction,
    comment: string,
  ) => void;
  const prepare = (...[target, action, comment]: Parameters<SendAnnotation>) => {
    const rect = markerRect(target) ?? clipRectToViewport(target.rect, getPageViewport());
    if (!session || !rect) return null;
    const updatedTarget = { ...target, rect };
    return prepareAnnotationSubmission(
      session.id,
      updatedTarget,
      getPageViewport(),
      action,
      comment,
    );
  };
  const sendDraft: SendAnnotation = (...annotation) => {
    const draft = prepare(...annotation);
    if (draft) endpoint.message(CHANNELS.draft.name, draft);
  };
  const submit: SendAnnotation = (...annotation) => {
    if (!session) return;
    scrollToTarget(annotation[0]);
    const submission = prepare(...annotation);
    if (!submission) {
      session.overlay.repaint();
      return;
    }
    // The overlay must be removed before the message is sent, because the main process then takes a screenshot of the
    // page.
    endSession(true);
    submitted = {
      sessionId: submission.sessionId,
      pausedUntil: performance.now() + MAX_PAUSE_MS,
    };
    endpoint.message(CHANNELS.submit.name, submission);
  };

  /**
   * Keeps the page from scrolling before its screenshot is taken. Removes itself after the annotation mode, because the
   * browser scrolls less smoothly while a page has such a listener.
   */
  const stopWheelWhilePaused = (event: WheelEvent) => {
    if (isPaused()) stopEvent(event);
    else if (!session) window.removeEventListener('wheel', stopWheelWhilePaused, { capture: true });
  };

  const start = ({ sessionId, ...state }: BrowserAnnotationGuestState) => {
    endSession(isPaused());
    const overlay = new AnnotationOverlay(
      { sessionId, ...state },
      { submit, sendDraft, onRemoved: cancelFromPage },
    );
    session = { id: sessionId, overlay };
    window.addEventListener('wheel', stopWheelWhilePaused, { capture: true, passive: false });
  };
  endpoint.subscribe(CHANNELS.start.name, (value) => {
    const state = validateGuestState(value);
    if (state) start(state);
  });
  endpoint.subscribe(CHANNELS.sync.name, (value) => {
    const state = validateGuestState(value);
    if (!state || state.sessionId !== session?.id) return;
    if (state.maxTargets === 0 && gesture.drag) clearGesture();
    gesture = applyAnnotationCapacity(gesture, state.maxTargets);
    session.overlay.sync(state);
  });
  endpoint.subscribe(CHANNELS.cancel.name, (value) => {
    const cancelled = validateGuestCancelMessage(value);
    if (cancelled && cancelled.sessionId === session?.id) endSession();
    if (cancelled?.sessionId === submitted.sessionId) submitted.pausedUntil = 0;
  });

  /** Adds a listener that runs before the page's own listeners, but only while the user is annotating the page. */
  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type], overlay: AnnotationOverlay) => void,
  ) =>
    window.addEventListener(type, (event) => session && listener(event, session.overlay), {
      capture: true,
    });

  window.addEventListener(
    'pointerdown',
    (event) => {
      const newGesture = beginAnnotationGesture(event);
      if (!isPaused() || !newGesture.drag) return;
      gesture = { ...newGesture, drag: null };
      stopEvent(event);
    },
    { capture: true },
  );
  listen('pointerdown', (event, overlay) => {
    if (gesture.drag || overlay.containsEvent(event)) return;
    const newGesture = beginAnnotationGesture(event);
    if (!newGesture.drag) return;
    if (overlay.card.shown) {
      // Hides this event from the page, because the user only clicks here to close the comment card.
      stopEvent(event);
      return;
    }
    if (!overlay.hasRoom) {
      gesture = { ...newGesture, drag: null };
      overlay.showFullMessage(event);
      stopEvent(event);
      return;
    }
    gesture = newGesture;
    capturePointer(event, overlay);
    stopEvent(event);
  });
  listen('pointermove', (event, overlay) => {
    if (!overlay.hasRoom || overlay.card.shown) return;
    if (!gesture.drag) {
      overlay.showHover(elementAt(event.x, event.y)?.getBoundingClientRect() ?? null);
      return;
    }
    const moved = moveAnnotationGesture(gesture, event);
    if (moved === gesture) return;
    gesture = moved;
    stopEvent(event);
    if (moved.drag?.moved) {
      overlay.showPreview(clipRectToViewport(getDraggedRect(moved.drag), getPageViewport()));
    }
  });
  listen('pointerup', (event, overlay) => {
    const { state, drag } = finishAnnotationGesture(gesture, event);
    if (!drag) return;
    gesture = state;
    stopEvent(event);
    releasePointer();
    overlay.showPreview(null);
    const element = drag.moved ? null : elementAt(drag.x, drag.y);
    const target = drag.moved ? regionTarget(drag) : element && elementTarget(element);
    if (target) overlay.addDraft(target);
  });
  listen('pointercancel', (event) => {
    if (!matchesGesture(gesture, event)) return;
    stopEvent(event);
    clearGesture();
  });
  listen('lostpointercapture', (event) => {
    if (event.target === capture?.element && matchesGesture(gesture, event)) clearGesture();
  });
  listen('pointerout', (event) => {
    if (!event.relatedTarget && matchesGesture(gesture, event)) clearGesture();
  });
  window.addEventListener('blur', () => gesture.drag && clearGesture());

  window.addEventListener(
    'click',
    (event) => {
      const { state, isSwallowed } = consumeAnnotationClick(gesture, event.isTrusted);
      gesture = state;
      const overlay = session?.overlay;
      const isOutsideCard = overlay?.card.shown && event.isTrusted && !overlay.containsEvent(event);
      if (isSwallowed || isOutsideCard) stopEvent(event);
      // The second click of a double-click must not close the card that the first click has opened.
      if (isOutsideCard && !isSwallowed && event.detail < 2) overlay.card.requestClose();
      else if (event.isTrusted) overlay?.card.restoreFocus();
    },
    { capture: true },
  );
  listen('keydown', (event, overlay) => {
    if (!event.isTrusted || !overlay.card.shown) return;
    if (event.key === 'Escape') {
      stopEvent(event);
      overlay.card.requestClose();
    } else if (overlay.containsEvent(event) && overlay.card.handleKey(event)) stopEvent(event);
  });
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    // The user may go on typing before the window has moved the focus to the message field.
    window.addEventListener(type, (event) => isPaused() && stopEvent(event), { capture: true });
    // Key presses in a comment must not trigger keyboard shortcuts of the page.
    listen(type, (event, overlay) => {
      if (overlay.containsEvent(event)) event.stopImmediatePropagation();
    });
  }

  // Hides clicks and focus changes in the overlay from the page. Otherwise, the page could close its menus and dialogs,
  // or take the focus back. The listeners on `window` still get these events.
  for (const type of ['pointerdown', 'mousedown', 'focusin', 'focusout'] as const) {
    document.addEventListener(
      type,
      (event) => {
        if (!session) return;
        const { element, containsEvent: holds } = session.overlay;
        const entersOverlay = event instanceof FocusEvent && event.relatedTarget === element;
        if (entersOverlay || holds(event)) event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }

  listen('scroll', (_event, overlay) => overlay.scheduleRepaint());
  window.addEventListener('resize', () => session?.overlay.scheduleRepaint());
  window.addEventListener('pagehide', cancelFromPage);
}
