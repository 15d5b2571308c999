/** Says that an agent is waiting for an answer in a chat or project that isn't visible here. */
export const PendingQuestionDot = ({ label }: { label: string }) => (
  <span
    role="img"
    aria-label={label}
    title={label}
    className="attention-dot attention-dot--yellow"
  />
);
