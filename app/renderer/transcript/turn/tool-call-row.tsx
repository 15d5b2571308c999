/*
 * Renders a tool call as an icon, a label and a short result, and makes the line act as a button
 * if it can be expanded. toolCallTarget words the label and metaOf picks the result text by
 * status, which then goes both to Meta and into the button's accessible name. The row keeps no
 * open state of its own: the parent passes `open` and changes it when onToggle is called.
 */
import { ChevronDown, ChevronRight, Hand, LoaderCircle } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import type { ToolCallStatus } from '../../conversation/rows/timeline-block';
import {
  classNames,
  Icon,
  type IconGlyph,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
} from '../../kit';
import { hasSelectionIn } from '../has-selection-in';
import { toolCallTarget } from './tool-call-label';
import { toolVerbIcon } from './tool-verb';
import './trace.css';

const CHEVRON_SIZE = 14;

export const ExpandChevron = ({ open }: { open: boolean }) => (
  <Icon icon={open ? ChevronDown : ChevronRight} size={CHEVRON_SIZE} className="trace__chevron" />
);

interface TraceNodeProps {
  icon: IconGlyph;
  isLive?: boolean;
  /** Whether the step is waiting for the user's permission. */
  isAwaitingPermission?: boolean;
}

export function ToolCallIcon({
  icon,
  isLive = false,
  isAwaitingPermission = false,
}: TraceNodeProps) {
  // Waiting for permission outranks running, so a live call that asks shows a still hand instead
  // of the spinner.
  const workState = isLive ? 'live' : undefined;
  const state = isAwaitingPermission ? 'asked' : workState;
  const stateIcons = { asked: Hand, live: LoaderCircle };
  return (
    <span className="trace-row__node" data-work={state}>
      <Icon
        icon={state ? stateIcons[state] : icon}
        className={state === 'live' ? 'is-spinning' : undefined}
      />
    </span>
  );
}

/**
 * The capturing group makes split keep the numbers: "+12 -3" becomes "", "+12", " ", "-3", "".
 * Without the group they would vanish from the text.
 */
const STAT = /([+-]\d+)/;

/** Shows a text such as "+3 -1" with the numbers of added and removed lines in the colors of a diff. */
function MetaText({ text }: { text: string }) {
  let position = 0;
  return text.split(STAT).map((part) => {
    // The key is the offset at which the part starts. In "+12 -3" the spans get the keys 0 and 4.
    // Equal numbers, as in "+1 +1", still get different keys.
    const key = position;
    position += part.length;
    if (!STAT.test(part)) return part;
    const kind = part.startsWith('+') ? 'additions' : 'deletions';
    return (
      <span key={key} className={`diff-stat__${kind}`}>
        {part}
      </span>
    );
  });
}

export interface ToolCallRowProps {
  name: string;
  actionDescription?: string;
  /**
   * The verb as the call gives it, such as "Search". The row inflects it for display and also
   * picks the icon by it.
   */
  verb?: string;
  target?: string;
  status: ToolCallStatus;
  statusText?: string;
  summary?: string;
  summaryTitle?: string;
  rawArgumentsText?: string;
  selectableBlockId?: string;
  nested?: boolean;
  expandable?: boolean;
  open?: boolean;
  onToggle?(): void;
  hasNestedFailure?: boolean;
  isAsked?: boolean;
  /**
   * Replaces both the verb and the target in the visible row.
   */
  customLabel?: ReactNode;
  /**
   * Text for the accessible name when customLabel isn't a plain string.
   */
  customLabelText?: string;
}

/**
 * Picks the text after the label. A completed call ignores its status text, and a live call
 * ignores its summary, so a running call without a status text shows nothing here. Other states,
 * such as canceled, prefer the status text and fall back to the summary.
 */
function metaOf({ status, statusText, summary }: ToolCallRowProps): string {
  if (status === 'failed') return statusText || summary || 'Tool call failed';
  if (status === 'completed') return summary ?? '';
  const isLive = status === 'running' || status === 'progress';
  return statusText || (isLive ? '' : (summary ?? ''));
}

function Meta(props: ToolCallRowProps & { meta: string }) {
  const { status, expandable, hasNestedFailure, meta } = props;
  if (status === 'failed') {
    // A meta text of "Failed" would give "Failed: Failed", so it doesn't count as a reason. An
    // expandable row leaves the reason to the title attribute.
    const hasReason = meta !== '' && meta !== 'Failed';
    return (
      <span className="trace-row__meta trace-row__meta--failed" title={meta}>
        · Failed{!expandable && hasReason && `: ${meta}`}
      </span>
    );
  }
  // Both parts can appear together, since a call can have a result of its own although a nested
  // call failed.
  return (
    <>
      {hasNestedFailure && (
        <span className="trace-row__meta trace-row__meta--failed">
          · Failed step<span className="visually-hidden">, contains a failed tool call</span>
        </span>
      )}
      {meta && (
        <span className="trace-row__meta">
          <span aria-hidden="true">· </span>
          <MetaText text={meta} />
        </span>
      )}
    </>
  );
}

/** Shows one tool call in one line. */
export function ToolCallRow(props: ToolCallRowProps) {
  const { name, status, summaryTitle, selectableBlockId, nested, hasNestedFailure } = props;
  const { expandable = false, open = false, onToggle, customLabel, customLabelText } = props;
  // The returned verb is inflected, and empty if a description replaces it. The icon below
  // therefore depends on props.verb.
  const { verb, target, targetLabel, disclosureName } = toolCallTarget({ ...props, name });
  const meta = metaOf(props);
  // The accessible name ends with one state: the call's own failure first, then a failed step,
  // then the meta text. A completed "Run" of "ls" with the summary "3 files" gives "Ran ls — 3
  // files".
  const nestedState = hasNestedFailure ? 'Failed step' : meta;
  const state = status === 'failed' ? 'Failed' : nestedState;
  const customText = customLabelText || (typeof customLabel === 'string' && customLabel);
  const label = [customText || disclosureName, state].filter(Boolean).join(' — ');

  function toggleByKey(event: KeyboardEvent) {
    // Key presses bubble up from elements inside the row, so only those made on the row itself
    // count.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' '))
      return;
    // Keeps the space key from scrolling the page.
    event.preventDefault();
    onToggle?.();
  }
  // Not a <button>, because the text of a <button> can't be selected.
  const button = expandable && {
    role: 'button',
    tabIndex: 0,
    'aria-expanded': open,
    'aria-label': `${open ? 'Hide' : 'Show'} details for ${label}`,
    onKeyDown: toggleByKey,
    // Dragging over the text to select it also ends in a click, which must not toggle the row.
    onClick: (event: { currentTarget: Element }) => {
      if (!hasSelectionIn(event.currentTarget)) onToggle?.();
    },
  };
  // `button` is false for a row that can't be expanded, and spreading false adds no attributes.
  const row = (
    <div
      className={classNames(
        'trace-row__line',
        nested && 'trace-row__line--nested',
        status === 'failed' && 'trace-row__line--failed',
      )}
      {...button}
      {...(selectableBlockId &&
        getHtmlAttributesForQuotableText(selectableBlockId, 'assistant_trace'))}
    >
      <ToolCallIcon
        icon={toolVerbIcon(props.verb ?? '')}
        isLive={status === 'running' || status === 'progress'}
        isAwaitingPermission={props.isAsked}
      />
      {!customLabel && verb && <span className="trace-row__verb">{verb} </span>}
      <span className="trace-row__label">{customLabel ?? <b title={target}>{targetLabel}</b>}</span>
      <Meta {...props} meta={meta} />
      {summaryTitle && <span className="visually-hidden">, {summaryTitle}</span>}
      {expandable && <ExpandChevron open={open} />}
    </div>
  );
  // The title is also in the row as visually hidden text, so the tooltip isn't its sole source.
  if (!summaryTitle) return row;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{row}</TooltipTrigger>
      <TooltipContent side="top" align="start">
        {summaryTitle}
      </TooltipContent>
    </Tooltip>
  );
}
