import type { RightRailBodyProps } from '../../screen-interfaces';
import { useTaskStore } from './task-store-context';
import { TasksBoard } from './tasks-board';

/** The “Tasks” tool of the side panel. Opening another project resets its state, such as the selected task. */
export function BoardTabBody({ projectId, onHeaderActionsChange }: RightRailBodyProps) {
  const store = useTaskStore();
  if (!projectId) return <p className="right-rail__empty">No active project.</p>;
  return (
    <TasksBoard
      key={projectId}
      projectId={projectId}
      store={store}
      onHeaderActionsChange={onHeaderActionsChange}
    />
  );
}
