/*
 * Checks that taking back an unsent prompt still restores its text when its attachment can't be
 * loaded, and that the user is then told to attach the files again.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { reply, stubService } from '../services/cloud/service-fixture';
import { useEditUnsentPrompt } from './use-edit-unsent-prompt';

afterEach(() => vi.unstubAllGlobals());

it('has the text in the field, and says so when the files do not come along', async () => {
  stubService(() => reply([]));
  const restoreDraft = vi.fn();
  const showError = vi.fn();
  const command = {
    conversation_id: 'c1',
    content: 'Read my notes',
    metadata: { attachment_filenames: ['gone'] },
  };
  // The composer holds no attachments here, so `gone` counts as missing and has to be loaded.
  // `restoreQueued` is a mock that doesn't throw, so the expected error can only come from
  // loading.
  const inputs = {
    dismissPrompt: () => command,
    focusComposer() {},
    showError,
    parts: {
      draft: { restoreDraft },
      pills: { setContextPills() {} },
      attachments: { attachments: [], restoreQueued: vi.fn() },
    },
  } as unknown as Parameters<typeof useEditUnsentPrompt>[0];
  const { result } = renderHook(() => useEditUnsentPrompt(inputs));
  await result.current('cmsg-1');
  expect(restoreDraft).toHaveBeenCalledWith(null, 'Read my notes');
  expect(showError).toHaveBeenCalledWith(
    'The files of this message could not be restored. Attach them again.',
  );
});
