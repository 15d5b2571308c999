const counted = (count: number, one: string, many: string, state: string) =>
  count > 0 ? [`${count} ${count === 1 ? one : many} ${state}`] : [];

/** What works beside the chat, for the button of the panel; empty for nothing. */
export const sidePanelActivityLabel = (subagents: number, tasks: number): string =>
  [
    ...counted(subagents, 'Subagent', 'Subagents', 'working'),
    ...counted(tasks, 'Background Task', 'Background Tasks', 'running'),
  ].join(' · ');
