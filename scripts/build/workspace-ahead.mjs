/** The page fetches the workspace beside its first code: it opens with the project that was open last. */
export const workspaceAhead = {
  name: "workspace-ahead",
  transformIndexHtml: {
    order: "post",
    handler(html, { bundle = {} }) {
      const workspace = Object.values(bundle).find(({ name }) => name === "workbench");
      if (!workspace) return [];
      const link = (attributes) => ({ tag: "link", attrs: { ...attributes, crossorigin: true }, injectTo: "head" });
      const styles = [...workspace.viteMetadata.importedCss].map((file) => [file, { rel: "preload", as: "style" }]);
      const code = [workspace.fileName, ...workspace.imports].map((file) => [file, { rel: "modulepreload" }]);
      const ahead = [...code, ...styles]
        .filter(([file]) => !html.includes(file))
        .map(([file, attributes]) => link({ ...attributes, href: `/${file}` }));
      return { html: stylesFirst(html), tags: ahead };
    },
  },
};

/** They are short: the page can be laid out while its code is still on the way. */
function stylesFirst(html) {
  const styles = html.match(/ *<link rel="stylesheet".*>\n/g) ?? [];
  const rest = styles.reduce((text, style) => text.replace(style, ""), html);
  return rest.replace(/ *<script type="module"/, (script) => `${styles.join("")}${script}`);
}
