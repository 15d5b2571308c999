import { randomUUID } from 'node:crypto';
import type { GuestContents, PageContents } from '../../../../shell';
import {
  validateCancelScope,
  validateGuestCancelMessage,
  validateGuestSubmitMessage,
  validatePickBase,
} from '../../contract/annotation-messages';
import {
  BROWSER_ANNOTATION_IPC,
  type BrowserAnnotationCancelScope,
  type BrowserAnnotationGuestState,
  type BrowserAnnotationGuestSubmit,
  type BrowserAnnotationPickRequest,
  type BrowserAnnotationResult,
  BROWSER_ANNOTATION_GUEST_CHANNELS as GUEST,
  BROWSER_ANNOTATION_LIMITS as LIMITS,
} from '../../contract/annotations';
import type { GuestLifecycleListener } from '../guest-lifecycle';
import { captureAnnotationScreenshot } from './annotation-screenshot';
import { PageDocuments } from './page-documents';

type Answer = BrowserAnnotationResult | null;

/** A request of the window that waits for the user's next annotation. */
interface PendingPick {
  sessionId: string;
  isSubmitted: boolean;
  /**
   * The annotation that the user is still writing. `pick` returns it if the user leaves the page before submitting it.
   */
  unsent?: BrowserAnnotationResult;
  resolve(answer: Answer): void;
}

/** The state of the annotation mode for the document that a tab currently shows. */
interface Marking
  extends Pick<BrowserAnnotationPickRequest, 'workspaceId' | 'tabId' | 'modeId' | 'revision'> {
  documentId: string;
  isDocumentKnown: boolean;
  guest: GuestContents;
  host: PageContents;
  shown: Omit<BrowserAnnotationGuestState, 'sessionId'>;
  pending?: PendingPick;
  /** The session of the last pick. After a submission, the page gets no input until this session is canceled. */
  lastSessionId?: string;
}

interface BrowserAnnotationServiceOptions {
  /** Returns the tab's guest page if the user can see it, and null otherwise. */
  resolveActiveGuest(
    workspaceId: string,
    tabId: string,
    host: PageContents,
  ): Promise<GuestContents | null>;
}

const keyOf = ({ workspaceId, tabId }: Pick<Marking, 'workspaceId' | 'tabId'>) =>
  `${workspaceId}:${tabId}`;

/** Returns the state to show in the page. It contains only the annotations of this document. */
function createPageState(
  { workspaceId, tabId, theme, maxTargets, targets }: BrowserAnnotationPickRequest,
  documentId: string,
): Marking['shown'] {
  const ownTargets = targets.filter(
    ({ source }) =>
      source.workspaceId === workspaceId &&
      source.tabId === tabId &&
      source.documentId === documentId,
  );
  return {
    theme,
    maxTargets,
    targets: ownTargets.map(({ target }) => target),
    comments: Object.fromEntries(
      ownTargets.map(({ target, comment = '' }) => [target.id, comment]),
    ),
  };
}

const matchesDocument = (
  { isDocumentKnown, documentId }: Marking,
  { expectedDocumentId }: BrowserAnnotationCancelScope,
) => (expectedDocumentId === undefined ? !isDocumentKnown : expectedDocumentId === documentId);

/** Returns the page's address without parts that may be secret, such as the query. */
function safePageUrl(address: string): string {
  const url = URL.parse(address);
  const isWeb = url?.protocol === 'http:' || url?.protocol === 'https:';
  return isWeb ? `${url.origin}${url.pathname}`.slice(0, LIMITS.urlChars) : '';
}

/** Lets users annotate elements and areas on the pages of the built-in browser. */
export class BrowserAnnotationService {
  private readonly markings = new Map<string, Marking>();
  private readonly documents = new PageDocuments((guest) => this.closeAllOf(guest));

  constructor(private readonly options: BrowserAnnotationServiceOptions) {}

  followGuest: GuestLifecycleListener = (workspaceId, tabId, guest, event) => {
    if (event === 'registered' && guest) {
      this.documents.observe(guest);
      return;
    }
    const marking = this.markings.get(keyOf({ workspaceId, tabId }));
    if (marking) this.close(marking);
    if (guest) this.documents.forget(guest);
  };

  /**
   * Waits until the user has added, changed or deleted an annotation. Returns null if the annotation mode ends before
   * that.
   */
  pick = async (host: PageContents, value: unknown): Promise<Answer> => {
    const request = validatePickBase(value);
    if (!request) return null;
    const guest = await this.guestOf(request, host);
    const documentId = guest && this.documents.idOf(guest);
    if (!documentId) return null;

    const existing = this.markings.get(keyOf(request));
    const isSameMode =
      existing?.modeId === request.modeId &&
      existing.guest === guest &&
      existing.documentId === documentId;
    if (existing && isSameMode) {
      const isOutdated = existing.pending !== undefined || request.revision < existing.revision;
      if (isOutdated || !matchesDocument(existing, request)) return null;
      this.update(existing, request);
      return this.startPick(existing);
    }
    if (existing) this.close(existing);
    const { workspaceId, tabId, modeId, revision, expectedDocumentId = documentId } = request;
    if (revision !== 0 || expectedDocumentId !== documentId) return null;
    const marking: Marking = {
      workspaceId,
      tabId,
      modeId,
      revision,
      documentId,
      guest,
      host,
      isDocumentKnown: false,
      shown: createPageState(request, documentId),
    };
    this.markings.set(keyOf(marking), marking);
    return this.startPick(marking);
  };

  /**
   * Called when the annotations in the prompt have changed, for example because the user has removed one. Updates the
   * annotations that are displayed on the web page.
   */
  sync = async (host: PageContents, value: unknown): Promise<boolean> => {
    const request = validatePickBase(value);
    if (!request) return false;
    const find = () => {
      const marking = this.find(request, host);
      return marking && request.revision > marking.revision ? marking : undefined;
    };
    const marking = find();
    if (!marking) return false;
    const guest = await this.guestOf(request, host);
    if (find() !== marking) return false;
    if (guest !== marking.guest || !this.isInDocument(marking)) {
      this.close(marking);
      return false;
    }
    this.update(marking, request);
    const { pending } = marking;
    return !pending || guest.send(GUEST.sync, { sessionId: pending.sessionId, ...marking.shown });
  };

  cancel = (host: PageContents, value: unknown): boolean => {
    const scope = validateCancelScope(value);
    if (!scope) return false;
    if (!this.markings.has(keyOf(scope))) return true;
    const marking = this.find(scope, host);
    if (marking) this.close(marking);
    return marking !== undefined;
  };

  /**
   * Keeps the annotation that the user is writing, so that it isn't lost if the page is reloaded. Pages are often
   * reloaded while agents change the project.
   */
  receiveDraft = (guest: GuestContents, value: unknown): void => {
    const marking = this.findActivePick(guest);
    const pick = marking?.pending;
    const draft = validateGuestSubmitMessage(value);
    if (!pick || pick.isSubmitted || draft?.sessionId !== pick.sessionId) return;
    const isCreation = draft.action === 'create';
    const isWritten = draft.comment.trim() !== '' && this.isActionPossible(marking, draft);
    pick.unsent = isWritten
      ? { ...this.describe(marking, draft), ...(isCreation && { warning: 'capture_failed' }) }
      : undefined;
    const { host, modeId } = marking;
    host.send(BROWSER_ANNOTATION_IPC.onDraft, { modeId, mark: pick.unsent ?? null });
  };

  /** Handles an annotation that a page has sent. Ignores messages that don't belong to the current session. */
  receiveSubmission = (guest: GuestContents, value: unknown): void => {
    const marking = this.findActivePick(guest);
    const pick = marking?.pending;
    if (!pick || pick.isSubmitted) return;
    const submission = validateGuestSubmitMessage(value);
    const { sessionId } = submission ?? ((value ?? {}) as { sessionId?: unknown });
    if (sessionId !== pick.sessionId) return;
    if (submission) {
      this.setSubmitted(marking, pick, true);
      void this.accept(marking, pick, submission);
    } else {
      this.restart(marking, pick);
    }
  };

  receiveCancellation = (guest: GuestContents, value: unknown): void => {
    const marking = this.findActivePick(guest);
    const cancelled = validateGuestCancelMessage(value);
    if (marking && cancelled?.sessionId === marking.pending?.sessionId) this.close(marking);
  };

  dispose = (): void => {
    for (const marking of Array.from(this.markings.values())) this.close(marking);
    this.documents.forgetAll();
  };

  private guestOf({ workspaceId, tabId }: BrowserAnnotationCancelScope, host: PageContents) {
    return this.options.resolveActiveGuest(workspaceId, tabId, host);
  }

  private find(scope: BrowserAnnotationCancelScope, host: PageContents): Marking | undefined {
    const marking = this.markings.get(keyOf(scope));
    const matches = marking?.host === host && marking.modeId === scope.modeId;
    return matches && matchesDocument(marking, scope) ? marking : undefined;
  }

  private findActivePick = (guest: GuestContents): Marking | undefined =>
    [...this.markings.values()].find((each) => each.guest === guest && each.pending);

  private isInDocument = ({ guest, documentId }: Marking) =>
    this.documents.idOf(guest) === documentId;

  private update(marking: Marking, request: BrowserAnnotationPickRequest): void {
    if (request.revision === marking.revision) return;
    marking.revision = request.revision;
    marking.shown = createPageState(request, marking.documentId);
  }

  private startPick(marking: Marking): Promise<Answer> {
    return new Promise((resolve) => {
      const pick = { sessionId: `bas_${randomUUID()}`, isSubmitted: false, resolve };
      marking.pending = pick;
      marking.lastSessionId = pick.sessionId;
      this.start(marking, pick);
    });
  }

  private start(marking: Marking, { sessionId }: PendingPick): void {
    if (!marking.guest.send(GUEST.start, { sessionId, ...marking.shown })) this.close(marking);
  }

  private restart(marking: Marking, pick: PendingPick): void {
    if (marking.pending !== pick) return;
    if (!this.isInDocument(marking)) {
      this.close(marking);
      return;
    }
    this.setSubmitted(marking, pick, false);
    pick.unsent = undefined;
    this.start(marking, pick);
  }

  private setSubmitted({ host, modeId }: Marking, pick: PendingPick, isSubmitted: boolean): void {
    pick.isSubmitted = isSubmitted;
    host.send(BROWSER_ANNOTATION_IPC.onSubmitted, { modeId, isSubmitted });
  }

  private async accept(
    marking: Marking,
    pick: PendingPick,
    submission: BrowserAnnotationGuestSubmit,
  ): Promise<void> {
    const guest = await this.guestOf(marking, marking.host).catch(() => null);
    if (marking.pending !== pick) return;
    if (guest !== marking.guest || !this.isInDocument(marking)) {
      this.close(marking);
      return;
    }
    if (!this.isActionPossible(marking, submission)) {
      this.restart(marking, pick);
      return;
    }
    const result = this.describe(marking, submission);
    if (submission.action !== 'create') {
      this.settle(marking, result);
      return;
    }
    const picture = await captureAnnotationScreenshot(
      guest,
      submission.target.rect,
      submission.viewport,
    );
    if (marking.pending !== pick) return;
    if (marking.shown.maxTargets === 0) {
      this.restart(marking, pick);
      return;
    }
    marking.isDocumentKnown = true;
    this.settle(marking, { ...result, ...picture });
  }

  /**
   * Returns whether the action is possible: a new annotation must not exceed the limit, and an annotation to change or
   * delete must exist.
   */
  private isActionPossible(
    { shown }: Marking,
    { target, action }: Pick<BrowserAnnotationGuestSubmit, 'target' | 'action'>,
  ): boolean {
    const exists = shown.targets.some(({ id }) => id === target.id);
    return action === 'create' ? !exists && shown.maxTargets > 0 : exists;
  }

  private describe(
    { workspaceId, tabId, documentId, guest }: Marking,
    { target, viewport, action, comment }: BrowserAnnotationGuestSubmit,
  ): BrowserAnnotationResult {
    const title = guest.title().slice(0, LIMITS.titleChars) || null;
    return {
      source: { workspaceId, tabId, documentId },
      page: { url: safePageUrl(guest.url()), title, viewport },
      target,
      action,
      comment,
    };
  }

  private settle(marking: Marking, answer: Answer): void {
    const { pending } = marking;
    marking.pending = undefined;
    pending?.resolve(answer);
  }

  private close(marking: Marking): void {
    const { pending, guest, lastSessionId: sessionId } = marking;
    if (this.markings.get(keyOf(marking)) === marking) this.markings.delete(keyOf(marking));
    if (sessionId && !guest.isDestroyed()) guest.send(GUEST.cancel, { sessionId });
    this.settle(marking, pending?.unsent ?? null);
  }

  private closeAllOf(guest: GuestContents): void {
    for (const marking of Array.from(this.markings.values())) {
      if (marking.guest === guest) this.close(marking);
    }
  }
}
