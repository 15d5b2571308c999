const countLabel = (count: number, singular: string, plural: string, state: string) =>
  count > 0 ? [`${count} ${count === 1 ? singular : plural} ${state}`] : [];

/** Returns a text such as “2 Subagents working” for the side panel's button, or an empty text if nothing is running. */
export const sidePanelActivityLabel = (subagentCount: number, taskCount: number): string =>
  [
    ...countLabel(subagentCount, 'Subagent', 'Subagents', 'working'),
    ...countLabel(taskCount, 'Background Task', 'Background Tasks', 'running'),
  ].join(' · ');
