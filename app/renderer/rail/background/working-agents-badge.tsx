import { Badge } from '../../kit';
import { useBackgroundWork, useRunningTaskCount } from './background-work';

/** How much works beside the chat, on the panel's tab. */
export function WorkingAgentsBadge() {
  const work = useBackgroundWork();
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
