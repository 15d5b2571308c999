/*
 * Combines functions of the session, the project and the file viewer into one memoized object for
 * the transcript's rows, and refreshes files, usage and credits when commands finish. What a row
 * opens is offered to the file viewer first, apart from folders, and goes to `openFile` or
 * `openArtifactWith` if the viewer declines. The pills are read through `useLatest`, so that
 * editing them doesn't replace the object.
 */
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { useLatest } from '../kit/use-latest';
import { conversationWorkspacePath } from '../services/placement/conversation-placement';
import type { TranscriptActions } from '../transcript/messages/transcript-actions';
import type { ChatPageProps } from './chat-page-props';
import type { ChatSession } from './use-chat-session';
import { useFinishedCommands } from './use-finished-commands';
import { useProjectFiles } from './use-project-files';

/** Returns the actions that rows of the transcript offer. The object stays the same while the rows change. */
export function useTranscriptRowActions(
  { thread, chat, parts, runtime, showError, restorePromptToComposer }: ChatSession,
  { conversationId, projectSurface, fileViewer, onNavigateToSettings }: ChatPageProps,
  focusComposer: () => void,
): TranscriptActions {
  const { fileExists, openFile, openIfFolder, filesChanged } = useProjectFiles(
    projectSurface,
    showError,
  );
  const { credits, reach, context, files, pills } = parts;

  const { remoteConversationId } = projectSurface;
  // The time of the chat's last update. When it changes, the files are read again, because another computer doesn't
  // report changed files.
  const chatUpdatedAt = thread.conversation?.updated_at;
  useEffect(() => {
    if (remoteConversationId && chatUpdatedAt) fileViewer.refreshProjectFiles();
  }, [remoteConversationId, fileViewer, chatUpdatedAt]);

  // Tells whether the conversation was already loaded at the previous render, not at the current
  // one.
  const wasLoaded = useRef(false);
  const isLoaded = thread.conversation?.id === conversationId;
  useFinishedCommands(conversationId, thread.threadStore.state.commandsById, (finished) => {
    const ranHere = finished.filter(({ hasRunHere }) => hasRunHere);
    // Commands reported while the chat is only just being loaded don't count as a change of files.
    if (wasLoaded.current) filesChanged();
    context.refreshContextUsage();
    // Only commands that ran here can use credits, either because the wallet is on or because the
    // command itself was funded as `managed`. A managed command that ran elsewhere triggers no
    // refresh.
    const usedCredits = ranHere.some(
      ({ entry }) => reach.isWalletOn || entry.snapshot?.metadata?.funding_mode === 'managed',
    );
    if (usedCredits) credits.refreshAfterUsage();
    // Reloads the chat's metadata, because a turn can move the chat to a worktree.
    if (ranHere.length > 0) runtime.refreshHostRuntime();
  });
  // Has no dependency list, so it runs after every render. It must stay below
  // `useFinishedCommands`: React runs effects in order, so the effects of that hook still see the
  // previous value.
  useEffect(() => {
    wasLoaded.current = isLoaded;
  });

  const latestPills = useLatest(pills);
  const onAddSelectedTextPill = useCallback<
    NonNullable<TranscriptActions['onAddSelectedTextPill']>
  >(
    (pill) => {
      // The focus moves only if the pill was added, and the result is passed on to the row.
      const isAdded = latestPills().addSelectedTextPill(pill);
      if (isAdded) focusComposer();
      return isAdded;
    },
    [latestPills, focusComposer],
  );

  const { handleRetryMessage, handleResubmitMessage, dismissPrompt } = chat;
  const editPrompt = useCallback(
    async (commandId: string) => {
      const command = dismissPrompt(commandId);
      // Without a command there is nothing to restore, so the focus and the draft stay as they
      // are.
      if (!command) return;
      focusComposer();
      await restorePromptToComposer(command);
    },
    [dismissPrompt, focusComposer, restorePromptToComposer],
  );
  const { isSharedChat, resolveQueuedAuthor } = thread;
  const { model_catalog: modelCatalog } = reach.providers;
  const { resolveAttachment, loadAttachmentContent, openAttachment, openArtifactWith } = files;
  const projectPath = projectSurface.projectPath ?? undefined;
  // The folder to which absolute links in the chat refer. It may be on another computer.
  const linkedFolder = remoteConversationId
    ? (conversationWorkspacePath(thread.conversation, null) ?? undefined)
    : projectPath;
  // Rebuilt when a listed value changes its identity. A `showError` or `focusComposer` that is
  // created anew in each render would therefore replace the object each time.
  return useMemo((): TranscriptActions => {
    // Attachments go to `openArtifactWith`, and so does everything else if the project offers no
    // `openFile`. Other artifacts are opened by their path.
    const openArtifact: TranscriptActions['onOpenArtifactWith'] = (path, artifact) =>
      artifact.attachmentId || !openFile
        ? openArtifactWith(path, artifact, projectPath)
        : openFile(path);
    // Actions that aren't possible are left out, so a row can test whether they exist. Without
    // `openFile`, for example, there is neither `onOpenFile` nor `onOpenDocument`.
    return {
      ...(conversationId && { conversationId, onResubmitMessage: handleResubmitMessage }),
      projectPath: linkedFolder,
      fileExists,
      modelCatalog,
      resolveAttachment,
      loadAttachmentContent,
      openAttachment,
      onOpenArtifactWith: openArtifact,
      onOpenArtifact(path, artifact) {
        // If the viewer takes the artifact, nothing else is opened. Otherwise a failure to open it
        // is shown to the user.
        if (fileViewer.openPath(path, artifact)) return;
        openArtifact(path, artifact).catch((error: Error) => showError(error.message));
      },
      onOpenWireframe: fileViewer.openWireframe,
      ...(openFile && {
        async onOpenFile(path, hash) {
          // Checked before the viewer is asked, so that a folder isn't shown as a file.
          const isFolder = await openIfFolder(path);
          if (isFolder) return;
          const isShownInViewer = fileViewer.openFile(path, hash);
          if (!isShownInViewer) await openFile(path);
        },
        onOpenDocument(path, hash) {
          if (!fileViewer.openDocument(path, hash)) void openFile(path);
        },
      }),
      ...(isSharedChat && { resolvePromptAuthor: resolveQueuedAuthor }),
      onOpenSettings: onNavigateToSettings,
      async onRetryMessage(turnId) {
        // The focus is examined only after the retry has been handled, since the button may still
        // be there before that.
        await handleRetryMessage(turnId);
        // The clicked button was removed together with the failed answer. If the button had the focus, moves the focus
        // to the composer.
        if (document.activeElement === document.body) focusComposer();
      },
      onDismissPrompt: dismissPrompt,
      onEditPrompt: editPrompt,
      onAddSelectedTextPill,
      onUpdateSelectedTextComment: (id, comment) =>
        latestPills().updateSelectedTextComment(id, comment),
    };
  }, [
    conversationId,
    projectPath,
    linkedFolder,
    fileExists,
    modelCatalog,
    resolveAttachment,
    loadAttachmentContent,
    openAttachment,
    openArtifactWith,
    openFile,
    openIfFolder,
    fileViewer,
    isSharedChat,
    resolveQueuedAuthor,
    onNavigateToSettings,
    focusComposer,
    handleRetryMessage,
    handleResubmitMessage,
    dismissPrompt,
    editPrompt,
    onAddSelectedTextPill,
    latestPills,
    showError,
  ]);
}
