/*
 * Shows quotes from a message and notes on a web page as chips. Text selected in the article goes
 * from the selection bubble into the pills that the hook holds. The quotes among these then appear
 * twice, in the row where they can be edited or removed and in the row of a sent message. The
 * browser annotations are fixed data and don't pass through that state.
 */
import { useRef } from 'react';
import type { BrowserAnnotationPill, ContextPill } from '../../conversation/pills/context-pill';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import { BrowserAnnotationList } from '../../quotes/browser-annotation-list';
import { MessageContextPills } from '../../quotes/message-context-pills';
import { SelectedTextAnnotations } from '../../quotes/selected-text-annotations';
import { SelectionBubble } from '../../quotes/selection-bubble';
import { useContextPills } from '../../quotes/use-context-pills';

/**
 * The const assertion keeps kind as the literal 'element', where it would otherwise widen to
 * string.
 */
const target = {
  kind: 'element',
  id: 'save',
  selector: 'button',
  tag: 'button',
  role: 'button',
  name: 'Save button',
  textPreview: '',
  rect: { x: 0, y: 0, width: 80, height: 32 },
} as const;

const mark: BrowserAnnotationPill = {
  kind: 'browser_annotation',
  id: 'mark',
  createdAt: 0,
  comment: 'It stays grey for a second.',
  annotationId: 'mark',
  source: { workspaceId: 'w', tabId: 't', documentId: 'd' },
  page: {
    url: 'http://localhost:3000/',
    title: 'Field notes',
    viewport: { width: 800, height: 600 },
  },
  target,
};
/**
 * Has an id of its own and a warning, and shares the nested source, page and target objects with
 * mark, so those mustn't be mutated.
 */
const unseen: BrowserAnnotationPill = { ...mark, id: 'unseen', warning: 'capture_failed' };

const isQuote = (pill: ContextPill) => pill.kind === 'selected_text';

export function QuoteChipSamples() {
  // Null during the first render, since React fills it when the article mounts.
  const message = useRef<HTMLElement>(null);
  // Starts as null like the conversationId below, so the two agree from the first render.
  const activeConversationIdRef = useRef<string | null>(null);
  const pills = useContextPills({
    scopeKey: 'sample',
    conversationId: null,
    activeConversationIdRef,
  });
  // The pills can be of other kinds too, while the first row takes quotes only.
  const quotes = pills.contextPills.filter(isQuote);
  return (
    <>
      <article ref={message}>
        <p {...getHtmlAttributesForQuotableText('first', 'assistant_markdown')}>
          The queue needs a store of its own: saved with every change, and read back at the start.
          Whether a draft outlives a quit depends on where it is at that moment.
        </p>
        <p {...getHtmlAttributesForQuotableText('second', 'assistant_markdown')}>
          It waits for the disk, and yes: the note is safe 40 ms after the last key.
        </p>
      </article>
      <SelectionBubble
        messageId="message"
        containerRef={message}
        onAddSelectedTextPill={pills.addSelectedTextPill}
        onUpdateSelectedTextComment={pills.updateSelectedTextComment}
      />
      <div className="composer-page__row">
        <SelectedTextAnnotations
          annotations={quotes}
          onRemove={pills.removeContextPill}
          onUpdateComment={pills.updateSelectedTextComment}
        />
        <BrowserAnnotationList annotations={[mark, unseen]} onRemove={() => {}} />
      </div>
      <p>With a sent message</p>
      <div className="composer-page__row">
        <MessageContextPills contextPills={[...quotes, mark]} />
      </div>
    </>
  );
}
