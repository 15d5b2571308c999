import { useContext, useEffect, useState } from 'react';
import type { GuestElementProperties } from '../../shared/guest-element';
import { AnnotationPicker } from '../composer/annotations/annotation-picker';
import type { BrowserAnnotationPill } from '../conversation/pills/context-pill';
import { TypeAheadContext } from '../kit/early-input';
import { useLatest } from '../kit/use-latest';
import { getBrowserWorkspacesApi } from '../services/platform/main-process';
import { retryUpload } from './use-attachment-handlers';
import type { useComposerState } from './use-composer-parts';

interface PageAnnotationInputs {
  parts: Pick<ReturnType<typeof useComposerState>, 'attachments' | 'pills'>;
  ensureConversation(): Promise<string>;
  showError(message: string): void;
}

/** Returns the picker with which the user annotates web pages, or null if there is no built-in browser. */
function createPicker(latest: () => PageAnnotationInputs): AnnotationPicker | null {
  const annotations = getBrowserWorkspacesApi()?.annotations;
  if (!annotations) return null;
  const pills = () => latest().parts.pills;
  const attachments = () => latest().parts.attachments;
  return new AnnotationPicker(annotations, {
    pills: () => pills().submission.list(),
    reserved: () => pills().reserved(),
    attachments: () => attachments().submission.list(),
    add: (pill) => pills().addBrowserAnnotation(pill),
    keepUnfinished: (pill) => pills().keepUnfinishedAnnotation(pill),
    updateComment: (id, comment) => void pills().updateBrowserAnnotationComment(id, comment),
    remove: (id) => void pills().removeContextPill(id),
    patch: (id, changes: Partial<BrowserAnnotationPill>) =>
      pills().patchBrowserAnnotation(id, changes),
    upload: (conversationId, file) => attachments().upload(conversationId, file),
    resumeUpload(localId) {
      const { ensureConversation } = latest();
      return retryUpload({ attachments: attachments(), ensureConversation }, localId);
    },
    removeAttachment: (localId) => attachments().remove(localId),
    ensureConversation: () => latest().ensureConversation(),
    onError: (message) => latest().showError(message),
  });
}

/** Lets the user annotate pages in the side panel. The annotations are added to the next prompt. */
export function useAnnotationPicker(inputs: PageAnnotationInputs): AnnotationPicker | null {
  const latest = useLatest(inputs);
  const [picker] = useState(() => createPicker(latest));
  const { contextPills, reservedContextPills } = inputs.parts.pills;
  const { attachments } = inputs.parts.attachments;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `follow` itself reads the other values
  useEffect(() => picker?.follow(), [picker, contextPills, reservedContextPills, attachments]);
  useEffect(() => () => void picker?.cancel(), [picker]);
  return picker;
}

/**
 * Returns the text that the user has typed since submitting an annotation, while the page still had the focus. The page
 * has ignored this text.
 */
function readTextTypedAfterAnnotation(): string {
  const page = document.activeElement as Partial<GuestElementProperties> | null;
  // Removes the line break of the Enter key that has submitted the annotation.
  return page?.lastTypedText?.replace(/^\r/, '') ?? '';
}

/**
 * Focuses the composer as soon as the user has submitted an annotation, and shows it if a permission request has
 * replaced it. Otherwise, the page would keep the focus, and the text that the user goes on typing would be lost.
 */
export function useFocusComposerAfterAnnotation(picker: AnnotationPicker | null): void {
  const { showAndFocusField } = useContext(TypeAheadContext);
  useEffect(
    () =>
      picker?.phase.subscribe(() => {
        if (picker.phase.getSnapshot() === 'preparing')
          showAndFocusField(readTextTypedAfterAnnotation());
      }),
    [picker, showAndFocusField],
  );
}
