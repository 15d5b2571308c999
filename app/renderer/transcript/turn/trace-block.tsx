/*
 * Renders the agent's trace as a tree of collapsible rows. TraceBlock turns the block's groups
 * into nodes with nestTraceGroups, and TraceGroups draws one TraceGroupView for each. From there
 * the components call each other recursively, because an expanded tool call can hold further rows
 * as well as whole groups. Whether a line is open is local state of that line, so it lasts only as
 * long as the line keeps its key and its place in the tree. The memoized components skip an update
 * only if their node is the same object as before, which useStableReferences provides for
 * unchanged nodes.
 */
import { memo, useMemo, useState } from 'react';
import { AWAITS_PERMISSION } from '../../../../base/common/permission-status';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../../kit';
import { MarkdownContent } from '../markdown/markdown-content';
import { useTranscriptActions } from '../messages/transcript-actions';
import { CollapseRegion } from './collapse-region';
import {
  toolCallBreakdown,
  toolCallSummaryIsCut,
  toolCallSummaryLine,
  toolGroupIcon,
} from './count-tool-calls';
import { DelegatedAgentActivity } from './delegated-agent-activity';
import { delegatedTaskActivity } from './describe-delegated-tasks';
import {
  getToolCallRowId,
  nestTraceGroups,
  type ToolCallRowNode,
  type TraceGroupNode,
} from './nest-trace-groups';
import { getToolCallDetails } from './tool-call-details';
import { isNestedToolCall } from './tool-call-kind';
import { ExpandChevron, ToolCallIcon, ToolCallRow } from './tool-call-row';
import {
  collectToolCalls,
  countFailedCalls,
  describeCanceledCalls,
  getToolCallRowState,
} from './tool-call-row-state';
import { ToolRawDetails } from './tool-raw-details';
import { useStableReferences } from './use-stable-parts';
import './trace.css';

const TOOLTIP_DELAY_MS = 250;

/**
 * The group's id makes the quotable region distinct: for the group “g”, it is
 * “trace-group:g:narration”.
 */
function GroupNarration({ groupId, content }: { groupId: string; content: string }) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists } = useTranscriptActions();
  const links = { onOpenDocument, onOpenFile, projectPath, fileExists };
  return (
    <div
      className="trace__narration"
      {...getHtmlAttributesForQuotableText(`trace-group:${groupId}:narration`, 'assistant_trace')}
    >
      <MarkdownContent content={content} {...links} />
    </div>
  );
}

/** A tool call with the expandable steps and details below it. */
const ToolCallRowShell = memo(function ToolCallRowShell({ row }: { row: ToolCallRowNode }) {
  const [isOpen, setIsOpen] = useState(false);
  const { snapshot, children, groups } = row;
  // Depends on the snapshot alone, so that opening or closing the row doesn't derive the details
  // again.
  const details = useMemo(() => getToolCallDetails(snapshot), [snapshot]);
  const delegated = useMemo(() => delegatedTaskActivity([snapshot]), [snapshot]);
  // Depends on `isOpen` too, because a collapsed row speaks for its nested steps. A parent with
  // the summary “looks fine” and nested reads shows “Read 1 file” while collapsed, and “looks
  // fine” once it is open.
  const state = useMemo(() => getToolCallRowState(row, isOpen), [row, isOpen]);
  // While the user is asked for permission, the label gives way to the permission text. This works
  // because the override is spread last into ToolCallRow and so wins over the delegated label and
  // over the `statusText` in `state`.
  const hidesTarget = state.isAsked && snapshot.status_text === AWAITS_PERMISSION;
  // A row with no nested rows, no groups and null details gets no collapse region at all, so there
  // is nothing to open.
  const isExpandable = children.length > 0 || groups.length > 0 || details !== null;
  return (
    <div className="trace-row">
      <ToolCallRow
        {...state}
        name={snapshot.tool_name}
        actionDescription={snapshot.action_description}
        verb={snapshot.display_verb}
        target={snapshot.display_target}
        status={snapshot.status ?? 'completed'}
        rawArgumentsText={snapshot.raw_arguments_text}
        selectableBlockId={`trace-tool:${getToolCallRowId(snapshot)}`}
        nested={isNestedToolCall(snapshot)}
        expandable={isExpandable}
        open={isOpen}
        onToggle={() => setIsOpen(!isOpen)}
        customLabel={delegated && <DelegatedAgentActivity activity={delegated} />}
        customLabelText={delegated?.label}
        {...(hidesTarget && { customLabel: AWAITS_PERMISSION, statusText: '' })}
      />
      {isExpandable && (
        <CollapseRegion open={isOpen} onReveal={() => setIsOpen(true)}>
          <div className="trace__parts">
            <RowShells rows={children} />
            <TraceGroups groups={groups} />
          </div>
          {details && <ToolRawDetails details={details} />}
        </CollapseRegion>
      )}
    </div>
  );
});

const RowShells = ({ rows }: { rows: readonly ToolCallRowNode[] }) =>
  rows.map((row) => <ToolCallRowShell key={getToolCallRowId(row.snapshot)} row={row} />);

/** Summarizes several tool calls in one line. If the line leaves some out, a tooltip lists all of them. */
function SummaryLabel({ rows }: { rows: readonly ToolCallRowNode[] }) {
  const calls = collectToolCalls(rows);
  // Delegated tasks are checked first: if there is any such activity, it replaces the count of
  // calls and its tooltip. Only the rows' own snapshots are passed here, while the count uses what
  // collectToolCalls gathers from the rows.
  const delegated = delegatedTaskActivity(rows.map(({ snapshot }) => snapshot));
  if (delegated) return <DelegatedAgentActivity activity={delegated} />;
  const line = toolCallSummaryLine(calls);
  // A line that leaves nothing out is returned as plain text, without a tooltip. Otherwise the
  // breakdown is rendered twice: hidden inside the trigger for screen readers, and in the tooltip
  // for everyone else.
  if (!toolCallSummaryIsCut(calls)) return line;
  const breakdown = toolCallBreakdown(calls);
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span>
          {line}
          <span className="visually-hidden">: {breakdown}</span>
        </span>
      </TooltipTrigger>
      <TooltipContent side="top" align="start">
        {breakdown}
      </TooltipContent>
    </Tooltip>
  );
}

/** Shows several rows as a single expandable line that summarizes them. */
const ToolCallGroupRows = memo(function ToolCallGroupRows({ rows }: { rows: ToolCallRowNode[] }) {
  const [isOpen, setIsOpen] = useState(false);
  // A single row needs no summary and stands for itself, and an empty list renders nothing. The
  // check must come after useState, because the number of rows can grow between renders and React
  // requires the same hooks each time.
  if (rows.length < 2) return <RowShells rows={rows} />;
  const calls = collectToolCalls(rows);
  const failures = countFailedCalls(calls);
  const canceled = describeCanceledCalls(calls);
  return (
    <div className="trace-row">
      <button
        type="button"
        className="trace-row__line"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ToolCallIcon icon={toolGroupIcon(calls)} />
        <span className="trace-row__label">
          <SummaryLabel rows={rows} />
        </span>
        {failures > 0 && (
          <span className="trace-row__meta trace-row__meta--failed">
            {failures} failed<span className="visually-hidden">, contains a failed tool call</span>
          </span>
        )}
        {canceled && <span className="trace-row__meta">{canceled}</span>}
        <ExpandChevron open={isOpen} />
      </button>
      <CollapseRegion open={isOpen} onReveal={() => setIsOpen(true)}>
        <div className="trace__parts">
          <RowShells rows={rows} />
        </div>
      </CollapseRegion>
    </div>
  );
});

const TraceGroupView = memo(function TraceGroupView({ group }: { group: TraceGroupNode }) {
  // The order on screen is the narration, the group's own rows, and then each owner's groups,
  // followed by that owner's failed row if it has one.
  const { id, narration, rows, owners, isOwned } = group;
  return (
    <div className={isOwned ? 'trace__group trace__group--owned' : 'trace__group'}>
      {narration && <GroupNarration groupId={id} content={narration} />}
      <ToolCallGroupRows rows={rows} />
      {owners.map((owner) => (
        <div key={owner.id}>
          <TraceGroups groups={owner.groups} />
          {owner.failedRow && <ToolCallRowShell row={owner.failedRow} />}
        </div>
      ))}
    </div>
  );
});

/**
 * ToolCallRowShell uses this constant above its definition. That works because the name is only
 * read during rendering, after the whole module has been evaluated.
 */
const TraceGroups = ({ groups }: { groups: readonly TraceGroupNode[] }) =>
  groups.map((group) => <TraceGroupView key={group.id} group={group} />);

/** Shows the agent's steps in one part of a turn. */
export function TraceBlock({ block }: { block: TimelineBlock }) {
  const { groups } = block;
  // Nesting builds new nodes whenever `groups` is a new array, even if its content is equal.
  // Passing the result through useStableReferences restores the earlier objects, so that a change
  // to one call out of 200 leaves the other 199 rows untouched. The empty fallback is created
  // inside the memo, so missing groups don't trigger new work on each render.
  const nested = useStableReferences(useMemo(() => nestTraceGroups(groups ?? []), [groups]));
  return (
    <TooltipProvider delayDuration={TOOLTIP_DELAY_MS}>
      <TraceGroups groups={nested} />
    </TooltipProvider>
  );
}
