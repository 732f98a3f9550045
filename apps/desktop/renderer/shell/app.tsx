import { TitlePage } from "./title-page";
import { useCloseGuard } from "./use-close-guard";

export function App() {
  useCloseGuard();
  return <TitlePage />;
}
