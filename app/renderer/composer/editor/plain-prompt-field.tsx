/*
 * Keeps the prompt text in an uncontrolled textarea, so the element itself holds the text, not
 * React state. The parent reads and replaces it through the handle on `ref`, while typing and key
 * presses reach the parent through callbacks.
 */
import { useImperativeHandle, useRef } from 'react';
import { isComposingText } from '../../kit/input-method-keys';
import { useCaretAtEnd } from '../../kit/use-caret-at-end';
import type { PromptFieldProps } from './prompt-field';

/** A plain text field, used while the rich editor is loading, and permanently if loading fails. */
export function PlainPromptField(props: PromptFieldProps) {
  const { ref, defaultText, onChange, onBlankChange, onKeyDown, onPaste } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => {
    const write = (text: string, caret: 'start' | 'end' = 'end') => {
      if (!field.current) return;
      field.current.value = text;
      const caretOffset = caret === 'start' ? 0 : text.length;
      field.current.setSelectionRange(caretOffset, caretOffset);
      // Setting `value` from code fires no change event, so the blank state must be reported here.
      // `onChange` isn't called for such writes.
      onBlankChange(!text.trim());
    };
    return {
      focus: () => field.current?.focus(),
      read: () => field.current?.value ?? defaultText,
      write,
      open: write,
    };
  }, [defaultText, onBlankChange]);
  useCaretAtEnd(field);

  return (
    <textarea
      ref={field}
      dir="auto"
      className="u-prompt__textarea"
      aria-label="Message"
      rows={1}
      defaultValue={defaultText}
      placeholder={props.placeholder}
      title={props.title}
      disabled={props.disabled}
      onPasteCapture={onPaste}
      onChange={({ target: { value } }) => {
        onBlankChange(!value.trim());
        onChange(value);
      }}
      onKeyDown={({ nativeEvent, currentTarget: { selectionStart, selectionEnd, value } }) => {
        if (isComposingText(nativeEvent)) return;
        // With a range selected, both flags below are false. In an empty field, both are true,
        // because 0 is also the length.
        const isCaret = selectionStart === selectionEnd;
        onKeyDown(nativeEvent, {
          atStart: isCaret && selectionStart === 0,
          atEnd: isCaret && selectionStart === value.length,
          isInBlock: false,
        });
      }}
    />
  );
}
