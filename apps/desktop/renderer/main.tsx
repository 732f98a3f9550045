import "./validate-without-eval";
import "./styles/base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { App } from "./shell/app";
import { installCloseGuard } from "./shell/close-guard";

installCloseGuard();

const root = document.getElementById("root");
if (!root) throw new Error("The page has no element for the application");
createRoot(root).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
