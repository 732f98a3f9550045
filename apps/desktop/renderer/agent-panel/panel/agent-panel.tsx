/*
 * Lays out the agent panel: a header, a strip for the context, and a body that shows the chat, the
 * history or the settings, one at a time. Which of them shows is local state, while the
 * conversation itself comes from the app store. In the expanded panel the history moves into a
 * rail beside the view, so the same header button drives either the view or the rail.
 */
import { useEffect, useState } from "react";
import { useAppStore } from "../../store/use-app-store";
import { AgentHistory } from "../history/agent-history";
import { AgentSettings } from "../settings/agent-settings";
import styles from "./agent-panel.module.css";
import { ChatZone } from "./chat-zone";
import { ContextStrip } from "./context-strip";
import { useImageRelay } from "./image-relay";
import { PanelHeader } from "./panel-header";

/** The conversation with the leader. Fills the box it is given. */
export function AgentPanel() {
  const isExpanded = useAppStore((state) => state.agentExpanded);
  const [view, setView] = useState<"chat" | "history" | "settings">("chat");
  const [isRailOpen, setRailOpen] = useState(false);
  // Held here and not in the chat, so that the progress outlives the chat, which is unmounted
  // while the history or the settings show.
  const imageRelay = useImageRelay();
  useProjectLists();

  // Where there is room, the history stands beside the conversation.
  if (isExpanded && view === "history") setView("chat");
  const showChat = () => setView("chat");
  const toggleHistory = () => {
    void useAppStore.getState().loadAgentSessions();
    // When expanded, the button leads back to the chat, also from the settings, and the next line
    // toggles the rail.
    setView(isExpanded || view === "history" ? "chat" : "history");
    if (isExpanded) setRailOpen(!isRailOpen);
  };

  return (
    <section className={styles.panel} data-expanded={isExpanded || undefined}>
      <PanelHeader
        isSettingsOpen={view === "settings"}
        isHistoryOpen={view === "history" || (isExpanded && isRailOpen)}
        onSettings={() => setView(view === "settings" ? "chat" : "settings")}
        onNewConversation={() => {
          useAppStore.getState().newAgentSession();
          showChat();
        }}
        onHistory={toggleHistory}
      />
      <ContextStrip />
      <div className={styles.body}>
        {isExpanded && isRailOpen && (
          <div className={styles.rail}>
            <AgentHistory onClose={() => setRailOpen(false)} />
          </div>
        )}
        {view === "history" && <AgentHistory onClose={showChat} />}
        {view === "settings" && <AgentSettings onClose={showChat} />}
        {view === "chat" && <ChatZone imageRelay={imageRelay} />}
      </div>
    </section>
  );
}

function useProjectLists(): void {
  const projectPath = useAppStore((state) => state.currentProject?.path);
  // React takes what an effect returns for its cleanup, so void drops the result of the call.
  useEffect(() => void useAppStore.getState().loadAgentSkills(), []);
  useEffect(() => {
    if (projectPath) void useAppStore.getState().loadAgentBgTasks();
  }, [projectPath]);
}
