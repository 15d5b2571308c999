import { Fragment } from 'react';
import { Icon } from '../../kit';
import { getAgentIcon } from './agent-icon';
import { type DelegatedTaskActivity, getListSeparator } from './describe-delegated-tasks';

const ICON_SIZE = 14;

/** Shows which subagents were started, and for which tasks. */
export function DelegatedAgentActivity({ activity }: { activity: DelegatedTaskActivity }) {
  const { agents, reason } = activity;
  return (
    <>
      {'Started '}
      {agents.map(({ name, role, title }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: names can repeat, and the order never changes
        <Fragment key={index}>
          {getListSeparator(index, agents.length)}
          <Icon icon={getAgentIcon(role, title)} size={ICON_SIZE} className="trace__agent-icon" />
          <b>{name}</b>
        </Fragment>
      ))}
      {' — for '}
      <b>{reason}</b>
    </>
  );
}
