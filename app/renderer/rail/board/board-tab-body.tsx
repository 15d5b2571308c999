import type { RightRailBodyProps } from '../../regions';
import { useTaskStore } from './task-store-context';
import { TasksBoard } from './tasks-board';

/** Anew for each project: what was selected belongs to the one before. */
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
