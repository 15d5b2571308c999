import { getErrorMessage } from '../../../../base/common/message-of';
import type {
  BrowserAnnotationPickRequest,
  BrowserAnnotationResult,
} from '../../../features/browser-workspace/contract/annotations';
import { MAX_ANNOTATIONS } from '../../conversation/pills/composer-pills';
import {
  type BrowserAnnotationPill,
  type ContextPill,
  isAnnotation,
  MAX_CONTEXT_PILLS,
} from '../../conversation/pills/context-pill';
import type { PromptAttachment } from '../../conversation/sending/submission-inputs';
import type { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import { createScreenshotFile } from './screenshot-file';

const MAX_ATTACHMENTS = 20;
const ATTACHMENT_ID = /^att_[0-9a-f]{32}$/;

/** The part of the built-in browser's API that annotates pages. */
type PageAnnotations = NonNullable<ReturnType<typeof getBrowserWorkspacesApi>>['annotations'];

/** The contents of the composer, and the functions with which annotations change them. */
interface AnnotationPickerInputs {
  pills(): readonly ContextPill[];
  reserved(): readonly ContextPill[];
  attachments(): readonly PromptAttachment[];
  add(pill: BrowserAnnotationPill): boolean;
  /** Stores the annotation whose comment the user is still writing, so that a crash doesn't lose it. Null clears it. */
  keepUnfinished(pill: BrowserAnnotationPill | null): void;
  updateComment(annotationId: string, comment: string): void;
  remove(pillId: string): void;
  /** Changes a context item. Returns false if the changed item would exceed the limit for context. */
  patch(pillId: string, changes: Partial<BrowserAnnotationPill>): boolean;
  upload(conversationId: string, file: File): string;
  /** Uploads a file whose upload hadn't finished when the application was closed. */
  resumeUpload(localId: string): Promise<void>;
  removeAttachment(localId: string): void;
  ensureConversation(): Promise<string>;
  onError(message: string): void;
}

/** One session of annotating a page, in one browser tab. */
interface PickRun {
  id: string;
  workspaceId: string;
  tabId: string;
  documentId?: string;
  revision: number;
  sync: Promise<void>;
}

/** The phase `preparing` begins when the user has submitted an annotation, and ends when it is part of the prompt. */
type AnnotationPhase = 'idle' | 'picking' | 'preparing';

/** Whether the user stopped annotating before finishing the comment. The annotation is added to the prompt anyway. */
const isUnfinished = ({ comment, screenshot }: BrowserAnnotationResult): boolean =>
  comment !== '' && screenshot === undefined;

const createPill = (mark: BrowserAnnotationResult): BrowserAnnotationPill => ({
  kind: 'browser_annotation',
  id: `pill-${crypto.randomUUID()}`,
  annotationId: mark.target.id,
  source: mark.source,
  page: mark.page,
  target: mark.target,
  comment: mark.comment.trim(),
  createdAt: Date.now(),
  ...(mark.warning && { warning: mark.warning }),
});

/** Lets the user annotate a page in the built-in browser, and adds the annotations to the prompt as context items. */
export class AnnotationPicker {
  readonly phase = createSnapshotStore<AnnotationPhase>('idle');
  private run: PickRun | null = null;
  /** Maps the local ID of each screenshot's attachment to the ID of its annotation. */
  private readonly screenshots = new Map<string, string>();
  /** The local IDs of the screenshots that belong to restored annotations. */
  private readonly restoredScreenshots = new Set<string>();

  constructor(
    private readonly browser: PageAnnotations,
    private readonly inputs: AnnotationPickerInputs,
  ) {}

  toggle(workspaceId: string, tabId: string): Promise<void> {
    if (this.run) return this.cancel();
    const id = crypto.randomUUID();
    this.run = { id, workspaceId, tabId, revision: -1, sync: Promise.resolve() };
    this.phase.publish('picking');
    return this.pick(this.run);
  }

  async cancel(): Promise<void> {
    const run = this.run;
    this.run = null;
    this.phase.publish('idle');
    if (!run) return;
    const { workspaceId, tabId, id: modeId, documentId: expectedDocumentId } = run;
    try {
      await this.browser.cancel({ workspaceId, tabId, modeId, expectedDocumentId });
    } catch (error) {
      this.inputs.onError(getErrorMessage(error) || 'Could not cancel browser annotation.');
    }
  }

  /**
   * Updates the annotations on the web page, and their screenshots, so that they match the annotations in the composer.
   */
  follow(): void {
    const { run } = this;
    if (run) {
      run.sync = run.sync.then(async () => {
        if (this.run !== run) return;
        await this.browser.sync(this.createPickRequest(run)).catch((error) => {
          this.inputs.onError(getErrorMessage(error) || 'Could not sync browser annotations.');
        });
      });
    }
    this.trackExistingScreenshots();
    for (const [localId, annotationId] of this.screenshots) this.settle(localId, annotationId);
  }

  /**
   * Also tracks the screenshots of older annotations. These were restored with a saved draft, or with a queued message
   * that the user has moved back to the composer.
   */
  private trackExistingScreenshots(): void {
    for (const pill of this.inputs.pills().filter(isAnnotation)) {
      const { attachmentLocalId, screenshotAttachmentId, annotationId } = pill;
      const localId = this.inputs
        .attachments()
        .find(
          ({ _localId, attachment_id }) =>
            _localId === attachmentLocalId ||
            (attachment_id !== undefined && attachment_id === screenshotAttachmentId),
        )?._localId;
      if (!localId || this.screenshots.has(localId)) continue;
      this.screenshots.set(localId, annotationId);
      this.restoredScreenshots.add(localId);
      if (localId !== attachmentLocalId) this.inputs.patch(pill.id, { attachmentLocalId: localId });
    }
  }

  private async pick(run: PickRun): Promise<void> {
    const isCurrent = () => this.run === run;
    const stopFollowing = this.browser.onDraft(({ modeId, mark }) => {
      if (modeId === run.id) this.inputs.keepUnfinished(mark && createPill(mark));
    });
    const stopFollowingSubmissions = this.browser.onSubmitted(({ modeId, isSubmitted }) => {
      if (modeId === run.id && isCurrent())
        this.phase.publish(isSubmitted ? 'preparing' : 'picking');
    });
    try {
      while (isCurrent()) {
        const picked = await this.browser.pick(this.createPickRequest(run));
        if (!picked) break;
        if (!isCurrent()) {
          if (isUnfinished(picked)) await this.applyResult(picked, () => true);
          break;
        }
        run.documentId = picked.source.documentId;
        await this.applyResult(picked, isCurrent);
        this.inputs.keepUnfinished(null);
        if (isCurrent()) this.phase.publish('picking');
      }
    } catch (error) {
      if (isCurrent()) {
        this.inputs.onError(getErrorMessage(error) || 'Could not add browser annotation.');
      }
    } finally {
      stopFollowing();
      stopFollowingSubmissions();
      this.inputs.keepUnfinished(null);
    }
    if (isCurrent()) await this.cancel();
  }

  private async applyResult(
    picked: BrowserAnnotationResult,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { target, action, comment } = picked;
    const existingPill = this.inputs
      .pills()
      .find((pill) => isAnnotation(pill) && pill.annotationId === target.id);
    if (action === 'delete') {
      if (existingPill) this.inputs.remove(existingPill.id);
    } else if (action === 'update') {
      this.inputs.updateComment(target.id, comment);
    } else {
      await this.create(picked, isCurrent);
    }
  }

  private async create(picked: BrowserAnnotationResult, isCurrent: () => boolean): Promise<void> {
    const { target, screenshot } = picked;
    const picture = screenshot ? await this.prepare(target.id, screenshot, isCurrent) : null;
    if (!isCurrent()) return;
    const isRefused =
      (screenshot && !picture) || this.inputs.attachments().length >= MAX_ATTACHMENTS;
    const pill = createPill(picked);
    if (screenshot && isRefused) pill.warning ??= 'upload_failed';
    if (!this.inputs.add(pill) || !picture || isRefused) return;
    const localId = this.inputs.upload(picture.conversationId, picture.file);
    this.screenshots.set(localId, target.id);
    this.inputs.patch(pill.id, { attachmentLocalId: localId });
  }

  /**
   * Converts the screenshot to a file, and creates the chat's conversation if necessary. If that fails, shows the error
   * and returns null.
   */
  private async prepare(targetId: string, screenshot: string, isCurrent: () => boolean) {
    try {
      const file = createScreenshotFile(targetId, screenshot);
      return { file, conversationId: await this.inputs.ensureConversation() };
    } catch (error) {
      if (isCurrent()) {
        this.inputs.onError(getErrorMessage(error) || 'Could not prepare annotation screenshot.');
      }
      return null;
    }
  }

  private settle(localId: string, annotationId: string): void {
    const isAnnotationOfScreenshot = (pill: ContextPill): pill is BrowserAnnotationPill =>
      isAnnotation(pill) &&
      pill.annotationId === annotationId &&
      pill.attachmentLocalId === localId;
    // Don't delete the screenshot while a prompt that contains its annotation is still being sent.
    if (this.inputs.reserved().some(isAnnotationOfScreenshot)) return;
    const pill = this.inputs.pills().find(isAnnotationOfScreenshot);
    const file = this.inputs.attachments().find(({ _localId }) => _localId === localId);
    if (!pill) {
      // Waits for a microtask before deleting screenshots, because annotations disappear briefly while a prompt is sent
      // and may come back.
      queueMicrotask(() => {
        const isHeld = [...this.inputs.pills(), ...this.inputs.reserved()].some(
          isAnnotationOfScreenshot,
        );
        if (!isHeld && this.screenshots.delete(localId)) this.inputs.removeAttachment(localId);
      });
      return;
    }
    if (!file || file.status === 'uploading') return;
    if (file.status === 'ready' && !file.attachment_id) {
      void this.inputs.resumeUpload(localId);
      return;
    }
    // Keeps a restored screenshot that could not be uploaded, so that the user can retry the upload. It fails, for
    // example, if the cloud service can't be reached yet after a start.
    if (file.status === 'error' && file._file && this.restoredScreenshots.has(localId)) return;
    const id = file.status === 'ready' ? file.attachment_id : undefined;
    if (id && id === pill.screenshotAttachmentId) return;
    if (
      id &&
      ATTACHMENT_ID.test(id) &&
      this.inputs.patch(pill.id, { screenshotAttachmentId: id })
    ) {
      return;
    }
    this.screenshots.delete(localId);
    this.inputs.removeAttachment(localId);
    this.inputs.patch(pill.id, {
      attachmentLocalId: undefined,
      screenshotAttachmentId: undefined,
      warning: 'upload_failed',
    });
  }

  private createPickRequest(run: PickRun): BrowserAnnotationPickRequest {
    const annotations = this.inputs.pills().filter(isAnnotation);
    const reserved = this.inputs.reserved();
    const roomForAnnotations =
      MAX_ANNOTATIONS - annotations.length - reserved.filter(isAnnotation).length;
    const room = MAX_CONTEXT_PILLS - this.inputs.pills().length - reserved.length;
    return {
      workspaceId: run.workspaceId,
      tabId: run.tabId,
      modeId: run.id,
      ...(run.documentId && { expectedDocumentId: run.documentId }),
      revision: ++run.revision,
      theme: document.documentElement.classList.contains('dark') ? 'dark' : 'light',
      maxTargets: Math.max(0, Math.min(roomForAnnotations, room)),
      targets: annotations.map(({ source, target, comment }) => ({ source, target, comment })),
    };
  }
}
