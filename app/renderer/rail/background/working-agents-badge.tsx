import { Badge } from '../../kit';
import { useBackgroundTasksAndAgents, useRunningTaskCount } from './background-work';

/** Shows on the panel's tab how many subagents and background tasks are running. */
export function WorkingAgentsBadge() {
  const work = useBackgroundTasksAndAgents();
  const count = work.delegated.activeCount + useRunningTaskCount(work);
  if (count === 0) return null;
  return (
    <Badge
      variant="count"
      role="img"
      aria-label={`${count} working agents`}
      title={`${count} working`}
    >
      {count}
    </Badge>
  );
}
