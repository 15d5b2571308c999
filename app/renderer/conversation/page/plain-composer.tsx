/*
 * A plain text field with buttons to send, queue, steer and stop. The text belongs to the parent:
 * typing only reports the new draft, and sending doesn't clear the field here. While the stop
 * button is shown, sending means queuing, and steering becomes available as a second way to
 * submit.
 */
import { ArrowUp } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import type { ChatInputProps } from '../../composer/chat-input-props';
import { Button, Icon } from '../../kit';
import './plain-composer.css';

export function PlainComposer(props: ChatInputProps & { text: string }) {
  const { text, isTextDisabled, isSendBlocked, showStopButton, isStopping } = props;
  const isEmpty = !text.trim();
  // `isSendBlocked` is optional, and a missing value means that sending is allowed.
  const cannotSend = isEmpty || isSendBlocked === true;
  // What was refused is on the page, and its text back in the field.
  const ignore = () => {};
  const send = () => void props.onSubmit(text, performance.now()).catch(ignore);
  const steer = () => void props.onSteer?.(text).catch(ignore);

  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter adds a line break. During input with an input method editor, Enter confirms the
    // composed characters and must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Comes before the next check, so that Enter doesn't add a line break when sending is
    // impossible.
    event.preventDefault();
    if (cannotSend) return;
    // Without a running turn there is nothing to steer, so Cmd/Ctrl+Enter then sends like Enter
    // alone.
    if (showStopButton && (event.metaKey || event.ctrlKey)) steer();
    else send();
  };

  return (
    <div className="u-prompt-frame">
      <textarea
        className="u-prompt__editor"
        aria-label="Message"
        rows={1}
        value={text}
        disabled={isTextDisabled}
        placeholder={
          showStopButton ? 'Enter to queue • Cmd/Ctrl+Enter to steer' : 'How can I help you today?'
        }
        onChange={(event) => props.onDraftChange?.(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="u-prompt__foot">
        {showStopButton && (
          <Button
            variant={isEmpty ? 'default' : 'outline'}
            size="sm"
            disabled={isStopping}
            onClick={props.onCancel}
          >
            {isStopping ? 'Stopping…' : 'Stop'}
          </Button>
        )}
        {showStopButton && !isEmpty && (
          <Button
            variant="outline"
            size="sm"
            disabled={!props.isSteerReady || cannotSend}
            onClick={steer}
          >
            Steer
          </Button>
        )}
        {(!showStopButton || !isEmpty) && (
          <Button size="sm" title={props.disabledReason} disabled={cannotSend} onClick={send}>
            <Icon icon={ArrowUp} />
            {showStopButton ? 'Queue' : 'Send'}
          </Button>
        )}
      </div>
    </div>
  );
}
