import { TitlePage } from "./title-page";

export function App() {
  return <TitlePage />;
}
