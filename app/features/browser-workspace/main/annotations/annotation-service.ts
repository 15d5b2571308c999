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
import { captureAnnotation } from './annotation-picture';
import { PageDocuments } from './page-documents';

type Answer = BrowserAnnotationResult | null;

/** The window waits for the user's next mark. */
interface PendingPick {
  sessionId: string;
  /** A mark has come, and is looked at. */
  isSubmitted: boolean;
  /** The mark on which the user is writing, as far as it has come, until the window has it. */
  unsent?: BrowserAnnotationResult;
  resolve(answer: Answer): void;
}

/** One time of marking, in one document of one tab. */
interface Marking
  extends Pick<BrowserAnnotationPickRequest, 'workspaceId' | 'tabId' | 'modeId' | 'revision'> {
  documentId: string;
  /** The window has a mark of this document, and names the document from then on. */
  isDocumentKnown: boolean;
  guest: GuestContents;
  host: PageContents;
  shown: Omit<BrowserAnnotationGuestState, 'sessionId'>;
  pending?: PendingPick;
}

interface BrowserAnnotationServiceOptions {
  /** The tab's guest while the user sees it. */
  resolveActiveGuest(
    workspaceId: string,
    tabId: string,
    host: PageContents,
  ): Promise<GuestContents | null>;
}

const keyOf = ({ workspaceId, tabId }: Pick<Marking, 'workspaceId' | 'tabId'>) =>
  `${workspaceId}:${tabId}`;

/** The marks of this document; those of others are not drawn. */
function shownBy(
  { workspaceId, tabId, theme, maxTargets, targets }: BrowserAnnotationPickRequest,
  documentId: string,
): Marking['shown'] {
  const own = targets.filter(
    ({ source }) =>
      source.workspaceId === workspaceId &&
      source.tabId === tabId &&
      source.documentId === documentId,
  );
  return {
    theme,
    maxTargets,
    targets: own.map(({ target }) => target),
    comments: Object.fromEntries(own.map(({ target, comment = '' }) => [target.id, comment])),
  };
}

const namesDocument = (
  { isDocumentKnown, documentId }: Marking,
  { expectedDocumentId }: BrowserAnnotationCancelScope,
) => (expectedDocumentId === undefined ? !isDocumentKnown : expectedDocumentId === documentId);

/** Its address without what may be secret. */
function safePageUrl(address: string): string {
  const url = URL.parse(address);
  const isWeb = url?.protocol === 'http:' || url?.protocol === 'https:';
  return isWeb ? `${url.origin}${url.pathname}`.slice(0, LIMITS.urlChars) : '';
}

/** Lets users mark what they mean on the pages of the in-app browser. */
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

  /** Answers once the user has marked, changed or deleted something; null when there is none to come. */
  pick = async (host: PageContents, value: unknown): Promise<Answer> => {
    const request = validatePickBase(value);
    if (!request) return null;
    const guest = await this.guestOf(request, host);
    const documentId = guest && this.documents.idOf(guest);
    if (!documentId) return null;

    const held = this.markings.get(keyOf(request));
    const isSame =
      held?.modeId === request.modeId && held.guest === guest && held.documentId === documentId;
    if (held && isSame) {
      const isLate = held.pending !== undefined || request.revision < held.revision;
      if (isLate || !namesDocument(held, request)) return null;
      this.update(held, request);
      return this.startPick(held);
    }
    if (held) this.close(held);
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
      shown: shownBy(request, documentId),
    };
    this.markings.set(keyOf(marking), marking);
    return this.startPick(marking);
  };

  /** The window holds other marks now. */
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

  /** Pages reload while agents change them: what the user was writing must not go with them. */
  receiveDraft = (guest: GuestContents, value: unknown): void => {
    const marking = this.pickingIn(guest);
    const pick = marking?.pending;
    const draft = validateGuestSubmitMessage(value);
    if (!pick || pick.isSubmitted || draft?.sessionId !== pick.sessionId) return;
    const isCreation = draft.action === 'create';
    const isWritten = draft.comment.trim() !== '' && this.makesSense(marking, draft);
    pick.unsent = isWritten
      ? { ...this.describe(marking, draft), ...(isCreation && { warning: 'capture_failed' }) }
      : undefined;
    const { host, modeId } = marking;
    host.send(BROWSER_ANNOTATION_IPC.onDraft, { modeId, mark: pick.unsent ?? null });
  };

  /** A page's word about a mark. Only its running session has a say. */
  receiveSubmission = (guest: GuestContents, value: unknown): void => {
    const marking = this.pickingIn(guest);
    const pick = marking?.pending;
    if (!pick || pick.isSubmitted) return;
    const submission = validateGuestSubmitMessage(value);
    const { sessionId } = submission ?? ((value ?? {}) as { sessionId?: unknown });
    if (sessionId !== pick.sessionId) return;
    if (submission) {
      pick.isSubmitted = true;
      void this.accept(marking, pick, submission);
    } else {
      this.restart(marking, pick);
    }
  };

  receiveCancellation = (guest: GuestContents, value: unknown): void => {
    const marking = this.pickingIn(guest);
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
    const isIts = marking?.host === host && marking.modeId === scope.modeId;
    return isIts && namesDocument(marking, scope) ? marking : undefined;
  }

  private pickingIn = (guest: GuestContents): Marking | undefined =>
    [...this.markings.values()].find((each) => each.guest === guest && each.pending);

  private isInDocument = ({ guest, documentId }: Marking) =>
    this.documents.idOf(guest) === documentId;

  private update(marking: Marking, request: BrowserAnnotationPickRequest): void {
    if (request.revision === marking.revision) return;
    marking.revision = request.revision;
    marking.shown = shownBy(request, marking.documentId);
  }

  private startPick(marking: Marking): Promise<Answer> {
    return new Promise((resolve) => {
      const pick = { sessionId: `bas_${randomUUID()}`, isSubmitted: false, resolve };
      marking.pending = pick;
      this.start(marking, pick);
    });
  }

  private start(marking: Marking, { sessionId }: PendingPick): void {
    if (!marking.guest.send(GUEST.start, { sessionId, ...marking.shown })) this.close(marking);
  }

  /** What came can't be taken: the page shows what there is, and the user goes on. */
  private restart(marking: Marking, pick: PendingPick): void {
    if (marking.pending !== pick) return;
    if (!this.isInDocument(marking)) {
      this.close(marking);
      return;
    }
    pick.isSubmitted = false;
    pick.unsent = undefined;
    this.start(marking, pick);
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
    if (!this.makesSense(marking, submission)) {
      this.restart(marking, pick);
      return;
    }
    const result = this.describe(marking, submission);
    if (submission.action !== 'create') {
      this.settle(marking, result);
      return;
    }
    const picture = await captureAnnotation(guest, submission.target.rect, submission.viewport);
    // Whatever has changed since has answered the window.
    if (marking.pending !== pick) return;
    if (marking.shown.maxTargets === 0) {
      this.restart(marking, pick);
      return;
    }
    marking.isDocumentKnown = true;
    this.settle(marking, { ...result, ...picture });
  }

  /** What is new needs room, and all else has to be there. */
  private makesSense(
    { shown }: Marking,
    { target, action }: Pick<BrowserAnnotationGuestSubmit, 'target' | 'action'>,
  ): boolean {
    const isHeld = shown.targets.some(({ id }) => id === target.id);
    return action === 'create' ? !isHeld && shown.maxTargets > 0 : isHeld;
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
    const { pending, guest } = marking;
    if (this.markings.get(keyOf(marking)) === marking) this.markings.delete(keyOf(marking));
    if (pending && !guest.isDestroyed()) {
      guest.send(GUEST.cancel, { sessionId: pending.sessionId });
    }
    this.settle(marking, pending?.unsent ?? null);
  }

  private closeAllOf(guest: GuestContents): void {
    for (const marking of Array.from(this.markings.values())) {
      if (marking.guest === guest) this.close(marking);
    }
  }
}
