/*
 * Renders the parts of a call's details that have text, in the order command, output, error.
 * Command and output pass through wrapInCodeFence before they reach the markdown renderer, so
 * backticks in them can't end the block early. The error is plain text, split by parseToolError
 * into a heading and a message.
 */
import { CircleAlert } from 'lucide-react';
import { Icon } from '../../kit';
import { CopyButton } from '../copy-button';
import { MarkdownContent } from '../markdown/markdown-content';
import { parseToolError, type ToolCallDetails, wrapInCodeFence } from './tool-call-details';
import './tool-raw-details.css';

const ERROR_ICON_SIZE = 14;

export function ToolErrorDetail({ value }: { value: string }) {
  // The heading is empty unless the error is JSON with a usable title. The copy button gets the
  // original value, not the parsed message.
  const { heading, message } = parseToolError(value);
  return (
    <div className="tool-error">
      <Icon icon={CircleAlert} size={ERROR_ICON_SIZE} />
      <div className="tool-error__text">
        {heading && <strong>{heading}</strong>}
        <p>{message}</p>
      </div>
      <CopyButton text={value} label="Copy error" copiedLabel="Copied error" />
    </div>
  );
}

/** Shows the command, output and error of a tool call. */
export function ToolRawDetails({ details }: { details: ToolCallDetails }) {
  const { command, output, error } = details;
  return (
    <div className="tool-panel">
      {command && <MarkdownContent size="xs" content={wrapInCodeFence(command, 'bash')} />}
      {output.trim() && (
        <div className="tool-panel__output">
          <MarkdownContent size="xs" content={wrapInCodeFence(output, 'text')} />
        </div>
      )}
      {error.trim() && <ToolErrorDetail value={error} />}
    </div>
  );
}
