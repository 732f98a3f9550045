/** The conversation with the leader. Fills the box it is given. */
export function AgentPanel() {
  return null;
}
