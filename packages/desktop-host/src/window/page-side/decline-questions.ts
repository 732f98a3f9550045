/**
 * While a question of the browser is open, a click on the close button ends the window without asking the page, and what
 * was typed is lost. So none opens. Runs inside the page and inside every frame of it, and uses nothing from outside.
 */
export function declineQuestions(): void {
  const decline =
    <Answer>(name: string, answer: Answer) =>
    () => {
      console.error(`${name}() is always declined: the application draws its questions itself.`);
      return answer;
    };
  window.alert = decline("alert", undefined);
  window.confirm = decline("confirm", false);
  window.prompt = decline("prompt", null);
}
