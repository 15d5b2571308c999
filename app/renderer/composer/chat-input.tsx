/*
 * Lays out the composer and leaves its behaviour to `useComposer`. From the hook's result, `draft`
 * connects the editor, `files` handles dropped, pasted and chosen files, `status` determines
 * labels and disabled controls, and `recorder` switches the foot between the buttons and the
 * recording bar. The stop button sits outside the fieldset, because a disabled fieldset would
 * disable it too, and a running turn could then not be stopped. An empty span in the foot takes
 * the place of the send button in the meantime.
 */
import { memo, useRef } from 'react';
import { VoiceRecordingBar } from '../dictation/voice-recording-bar';
import { classNames, DisabledControlHint } from '../kit';
import type { ChatInputProps } from './chat-input-props';
import { AttachButton, SendButton, StopButton, VoiceButton } from './composer-buttons';
import { ComposerChips } from './composer-chips';
import { ComposerFooter } from './composer-footer';
import { getComposerPlaceholder } from './composer-labels';
import { ModelSetting, PermissionModeSetting } from './composer-settings';
import { PromptEditor } from './editor/prompt-editor';
import { UnsavedDraftsNotice } from './unsaved-notice';
import { useComposer } from './use-composer';
import './chat-input.css';

/** The message composer: the text field with its attachments, context items, settings and buttons. */
export const ChatInput = memo(function ChatInput(props: ChatInputProps) {
  // With `compact`, the two settings, the voice button and the footer are left out, while
  // attaching and sending remain. `showStopButton` swaps the send button for the stop button,
  // which is hidden as well during a recording.
  const { compact = false, isThinking = false, showStopButton = false } = props;
  // Gets the full set of properties, because sending, stopping, drafts and files depend on
  // callbacks that this component doesn't call itself.
  const composer = useComposer(props);
  // The editor receives `draft.text` as its default text and reports edits through
  // `draft.onChange`. The hook reaches the editor through the ref `draft.field`.
  const { draft, status, recorder, files } = composer;
  // Disables the editor at once, but the fieldset only when nothing is being recorded. Otherwise
  // the user could no longer cancel or stop a running recording. The bar's send button is
  // therefore disabled separately.
  const { isTextDisabled } = status;
  // Locks the model and permission mode settings. If `hostControlsDisabled` is true while the text
  // is enabled, the user can still write but not change these two. A missing property counts as
  // false.
  const isHostLocked = isTextDisabled || (props.hostControlsDisabled ?? false);
  // The hidden file input, which the attach button opens by clicking it. It is rendered outside
  // the fieldset and the foot, so it stays mounted when the recording bar replaces the buttons.
  const chooser = useRef<HTMLInputElement>(null);

  return (
    <div className="u-chat-input">
      <div
        className={classNames(
          'u-chat-input__wrap',
          props.fullWidth && 'u-chat-input__wrap--full-width',
        )}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: keyboard users can attach files with a button */}
        <div
          className={classNames(
            'u-prompt-frame',
            compact && 'u-prompt-frame--compact',
            files.isDragging && 'is-dragging',
          )}
          onDragOver={files.onDragOver}
          onDragLeave={files.onDragLeave}
          onDrop={files.onDrop}
        >
          <DisabledControlHint
            reason={status.lockedReason}
            className="u-prompt__surface"
            stableWrapper
          >
            <fieldset
              className="u-prompt"
              aria-label="Message composer"
              disabled={isTextDisabled && !recorder.isRecording}
            >
              <ComposerChips
                status={status}
                onRemoveContextPill={props.onRemoveContextPill}
                onUpdateSelectedTextComment={props.onUpdateSelectedTextComment}
                onRemoveAttachment={props.onRemoveAttachment}
                onOpenAttachment={props.onOpenAttachment}
                onEdit={files.editPastedText}
              />
              <PromptEditor
                ref={draft.field}
                defaultText={draft.text}
                onChange={draft.onChange}
                onBlankChange={draft.onBlankChange}
                onKeyDown={composer.onKeyDown}
                onPaste={files.onPaste}
                placeholder={getComposerPlaceholder(status, {
                  isDragging: files.isDragging,
                  placeholderText: props.placeholderText,
                })}
                title={status.steerAttachmentHint}
                disabled={isTextDisabled}
                canSubmit={status.sendRefusal === undefined}
                sendBlocked={status.isSendBlocked}
              />
              <div className="u-prompt__foot">
                {recorder.isRecording ? (
                  <VoiceRecordingBar
                    analyser={recorder.analyser}
                    elapsedMs={recorder.elapsedMs}
                    isSendDisabled={
                      isTextDisabled ||
                      status.isSendBlocked ||
                      status.areAttachmentsBusy ||
                      status.isSubmitting
                    }
                    onCancel={recorder.cancelRecording}
                    onStop={composer.stopDictation}
                    onSend={composer.sendDictation}
                  />
                ) : (
                  <>
                    <AttachButton status={status} onClick={() => chooser.current?.click()} />
                    {!compact && <PermissionModeSetting {...props} isLocked={isHostLocked} />}
                    <span className="u-prompt__spring" />
                    {!compact && <ModelSetting {...props} isLocked={isHostLocked} />}
                    {!compact && recorder.isOffered && (
                      <VoiceButton status={status} recorder={recorder} />
                    )}
                    {showStopButton ? (
                      <span className="u-prompt__send-place" />
                    ) : (
                      <SendButton status={status} isThinking={isThinking} onClick={composer.send} />
                    )}
                  </>
                )}
              </div>
            </fieldset>
          </DisabledControlHint>
          {showStopButton && !recorder.isRecording && (
            <StopButton
              isStopping={props.isStopping ?? false}
              isThinking={isThinking}
              onClick={composer.stop}
            />
          )}
        </div>
        {!compact && (
          <ComposerFooter contextUsage={props.contextUsage} draft={draft.text}>
            {props.footer}
          </ComposerFooter>
        )}
        <UnsavedDraftsNotice />
        <input ref={chooser} type="file" multiple hidden onChange={files.onChosen} />
      </div>
    </div>
  );
});
