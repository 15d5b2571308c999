/*
 * Calls the restoring function with faked composer parts and a stubbed cloud service, then checks
 * what reached the draft and the error display.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { useRestorePromptToComposer } from './use-restore-prompt';

afterEach(() => vi.unstubAllGlobals());

it("restoring a prompt to the message field restores the text and shows an error if the prompt's files are lost", async () => {
  // The service returns an empty list, so the file `gone` can't be found.
  stubCloudService(() => createServiceResponse([]));
  const restoreDraft = vi.fn();
  const showError = vi.fn();
  const command = {
    conversation_id: 'c1',
    content: 'Read my notes',
    metadata: { attachment_filenames: ['gone'] },
  };
  // No file is attached yet, so `gone` counts as missing and has to be loaded.
  const inputs = {
    showError,
    parts: {
      draft: { restoreDraft },
      pills: { setContextPills() {} },
      attachments: { attachments: [], restoreQueued: vi.fn() },
    },
  } as unknown as Parameters<typeof useRestorePromptToComposer>[0];
  const { result } = renderHook(() => useRestorePromptToComposer(inputs));
  // Must not reject: the function reports lost files through `showError` instead.
  await result.current(command as never);
  expect(restoreDraft).toHaveBeenCalledWith(null, 'Read my notes');
  expect(showError).toHaveBeenCalledWith(
    'The files of this message could not be restored. Attach them again.',
  );
});
