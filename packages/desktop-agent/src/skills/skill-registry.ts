import type { SkillDefinition } from "../contracts/skill";

type SkillSet = Map<string, SkillDefinition>;

interface Scope {
  skills: SkillSet;
  /** Every name that a `replaceAll` ever brought. One that is gone hides the default skill of that name, too. */
  managed: Set<string>;
}

/** The skills that the runtime knows: a default set for all, and one set for each scope, which is a project's key. */
export class SkillRegistry {
  private readonly defaults: SkillSet = new Map();
  private readonly scopes = new Map<string, Scope>();

  register(skill: SkillDefinition, scope?: string): void {
    this.skillsOf(scope).set(skill.name, skill);
  }

  registerMany(skills: readonly SkillDefinition[], scope?: string): void {
    for (const skill of skills) this.register(skill, scope);
  }

  replaceAll(skills: readonly SkillDefinition[], scope?: string): void {
    this.skillsOf(scope).clear();
    this.registerMany(skills, scope);
    if (scope === undefined) return;
    const { managed } = this.scopeOf(scope);
    for (const { name } of skills) managed.add(name);
  }

  list(scope?: string): SkillDefinition[] {
    const names = new Set([...this.defaults.keys(), ...this.skillsOf(scope).keys()]);
    return [...names].flatMap((name) => this.get(name, scope) ?? []);
  }

  /** A default skill goes before the scope's own one of that name. */
  get(name: string, scope?: string): SkillDefinition | undefined {
    const own = this.skillsOf(scope).get(name);
    const isWithdrawn = !own && scope !== undefined && this.scopeOf(scope).managed.has(name);
    return isWithdrawn ? undefined : (this.defaults.get(name) ?? own);
  }

  resolveByTrigger(trigger: string, scope?: string): SkillDefinition | undefined {
    return this.get(trigger, scope);
  }

  has(name: string, scope?: string): boolean {
    return this.get(name, scope) !== undefined;
  }

  private skillsOf(scope: string | undefined): SkillSet {
    return scope === undefined ? this.defaults : this.scopeOf(scope).skills;
  }

  private scopeOf(key: string): Scope {
    const scope = this.scopes.get(key) ?? { skills: new Map(), managed: new Set() };
    this.scopes.set(key, scope);
    return scope;
  }
}
