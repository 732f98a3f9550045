import { lintChaptersJob, mendChapterJob, projectReportJob, readReportJob } from "./agents/prose-lint/lint-jobs";
import { checkpointJob } from "./ground/database/checkpoint-job";
import { copyDatabaseJob } from "./ground/database/kept-copy/copy-job";
import { checkFullTextJob } from "./ground/database/repair-full-text";
import { serveTextJobs } from "./ground/text-thread/serve-text-jobs";
import { nameCandidatesJob } from "./library/deconstruction/first-passes/name-candidates";
import { deconstructionTextJobs } from "./library/deconstruction/pass-frame/book-text-job";
import { bookStatisticsJob } from "./library/deconstruction/statistics/book-statistics";
import { docxToHtmlJob, docxToMarkdownJob } from "./library/document-reading/docx-jobs";
import { documentJobs } from "./library/document-reading/extract-jobs";
import { materialTextJobs } from "./library/materials/ingestion/material-text-jobs";
import { materialPassagesJob } from "./library/materials/passage-text-job";
import { pageTextJob } from "./library/research/web-pages/page-text";
import { resultPageJob } from "./library/research/web-search/engines/result-page";
import { chapterPassagesJob } from "./story/story-index/chapter-passages-job";
import { repositoryJobs } from "./workspace/git-versioning/repository-jobs";
import { readDocumentJob } from "./workspace/project-document/read-document-job";
import { fileForPageJob } from "./workspace/project-files/file-for-page-job";
import { searchFilesJob } from "./workspace/project-files/search-files-job";
import { textFactsJob } from "./workspace/project-files/text-facts";

// A program of its own beside the main process. Its jobs are listed here, and asked for through `TextThreads`.
serveTextJobs([
  readDocumentJob,
  docxToHtmlJob,
  docxToMarkdownJob,
  searchFilesJob,
  fileForPageJob,
  textFactsJob,
  chapterPassagesJob,
  ...Object.values(repositoryJobs),
  lintChaptersJob,
  mendChapterJob,
  readReportJob,
  projectReportJob,
  resultPageJob,
  pageTextJob,
  ...Object.values(documentJobs),
  ...materialTextJobs,
  materialPassagesJob,
  ...deconstructionTextJobs,
  nameCandidatesJob,
  bookStatisticsJob,
  checkpointJob,
  checkFullTextJob,
  copyDatabaseJob,
]);
